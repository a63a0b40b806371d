import { errorMessage } from '../../../base/error-message.ts'
import { keyValueStore } from '../../../base/key-value-store.ts'
import { createStore } from '../../../base/observable-store.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { attachAssetObjectUrls } from '../../../media/asset-store/asset-media.ts'
import { storeHook } from '../../kit/use-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { cancelAllExportJobs } from '../export-jobs.ts'
import { SavedFileStore } from '../feedback/saved-file.ts'
import { showStatusMessage } from '../feedback/status-message.ts'
import { saveAutosavedSession } from '../project-file/autosave.ts'
import { whenUncovered } from './boot-screen.ts'
import { installProject } from './open-project.ts'
import { withTimeout } from './task-waits.ts'

type GpuRecoveryPhase = 'idle' | 'software' | 'choosing' | 'checkpointing' | 'restarting' | 'failed' | 'unavailable'

interface GpuRecoveryState {
  phase: GpuRecoveryPhase
  error: string | null
}

/** What the next start needs to go on where this one had to stop. */
interface GpuRecoveryCheckpoint {
  project: Project
  time: number
  resolution: number
  fileName: string | null
  filePath: string | null
  dirty: boolean
}

const KEY = 'quorvel-gpu-recovery-v1'
const STORAGE_BUDGET_MS = 15_000
const HANDSHAKE_BUDGET_MS = 5000
const EXPORT_BUDGET_MS = 5000

const isSoftwareRendering = (): boolean => globalThis.quorvel?.softwareRendering === true

const store = createStore<GpuRecoveryState>({ phase: isSoftwareRendering() ? 'software' : 'idle', error: null })
export const useGpuRecovery = storeHook(store)

const setPhase = (phase: GpuRecoveryPhase, error: string | null = null) => store.set({ phase, error })

let choice: { answer: Promise<boolean>; resolve: (isRestarting: boolean) => void } | null = null
let fallback: Promise<boolean> | null = null

function settleChoice(isRestarting: boolean) {
  choice?.resolve(isRestarting)
  choice = null
}

/** Asks what to do about a lost GPU: true when the application restarts, false when the user goes on with it. */
export function requestGpuRecovery(): Promise<boolean> {
  if (choice) return choice.answer
  editorStore.getState().setPlaying(false)
  setPhase('choosing')
  let resolve = (_isRestarting: boolean) => {}
  const answer = new Promise<boolean>((settle) => {
    resolve = settle
  })
  choice = { answer, resolve }
  return answer
}

export function continueAtQuarterResolution(): void {
  const { setPlaying, previewResolution, setPreviewResolution } = editorStore.getState()
  setPlaying(false)
  setPreviewResolution(Math.min(0.25, previewResolution))
  setPhase(isSoftwareRendering() ? 'software' : 'idle')
  settleChoice(false)
}

/** Keeps the work and lets the host start again without the GPU. Never fails; false leaves the choice open. */
export function requestCpuFallback(): Promise<boolean> {
  if (fallback) return fallback
  if (isSoftwareRendering() || !globalThis.quorvel) {
    setPhase(
      'unavailable',
      isSoftwareRendering()
        ? 'The CPU software renderer could not allocate enough system memory.'
        : 'This browser cannot force a CPU WebGL backend. Choose Continue at Quarter Resolution to recover here. Restart with CPU is available in the desktop app.',
    )
    return Promise.resolve(false)
  }
  fallback = restartInSoftware().then(
    () => {
      settleChoice(true)
      return true
    },
    (error: unknown) => {
      fallback = null
      setPhase('failed', errorMessage(error))
      return false
    },
  )
  return fallback
}

async function restartInSoftware() {
  setPhase('checkpointing')
  editorStore.getState().setPlaying(false)
  await stopExports()
  const checkpoint = createCheckpoint()
  await withTimeout(saveAutosavedSession(checkpoint.project), 'recovery autosave', STORAGE_BUDGET_MS)
  await withTimeout(keyValueStore.set(KEY, checkpoint), 'GPU recovery checkpoint', STORAGE_BUDGET_MS)
  setPhase('restarting')
  if (!(await globalThis.quorvel!.restartInSoftware())) {
    throw new Error('The desktop app could not start the CPU renderer. Your recovery checkpoint is saved.')
  }
}

async function stopExports() {
  try {
    await withTimeout(cancelAllExportJobs(), 'export', EXPORT_BUDGET_MS)
  } catch {
    throw new Error('The active export has not stopped. Cancel it before restarting.')
  }
}

function createCheckpoint(): GpuRecoveryCheckpoint {
  const { project, currentTime, previewResolution, docVersion } = editorStore.getState()
  const { fileName, filePath, savedVersion } = SavedFileStore.get()
  return {
    project,
    time: currentTime,
    resolution: previewResolution,
    fileName,
    filePath,
    dirty: savedVersion !== docVersion,
  }
}

/** At the start: answers whether the work of before a restart is open again. */
export async function restoreGpuCheckpoint(): Promise<boolean> {
  const bridge = globalThis.quorvel
  if (!bridge) return false
  if (!(await withTimeout(bridge.claimGpuRecovery(), 'CPU recovery handshake', HANDSHAKE_BUDGET_MS))) return false
  const reading = keyValueStore.get(KEY) as Promise<Partial<GpuRecoveryCheckpoint> | undefined>
  const stored = await withTimeout(reading, 'CPU recovery checkpoint', STORAGE_BUDGET_MS)
  if (!stored?.project?.compositions?.length) {
    throw new Error('The CPU recovery checkpoint is missing. Use File → Restore Last Session.')
  }
  await installCheckpoint(stored as GpuRecoveryCheckpoint)
  setPhase('software')
  await keyValueStore.delete(KEY).catch(() => {})
  const text = 'CPU software rendering active. Project recovered; an interrupted export must be restarted.'
  whenUncovered(() => showStatusMessage(text))
  return true
}

async function installCheckpoint(checkpoint: GpuRecoveryCheckpoint) {
  const { time, resolution, fileName, filePath, dirty } = checkpoint
  const project = { ...checkpoint.project, assets: await attachAssetObjectUrls(checkpoint.project.assets) }
  installProject(project, fileName ? { name: fileName, path: filePath } : null, { isSaved: !dirty })
  const { setPreviewResolution, setTime } = editorStore.getState()
  setPreviewResolution(resolution)
  setTime(time)
}
