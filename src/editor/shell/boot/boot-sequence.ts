import { useEffect } from 'react'
import { PreviewRendererStore, whenRendererSettled } from '../../../preview/client/preview-renderer-store.ts'
import { APP_NAME } from '../../../bridge/app-config.ts'
import { editorStore } from '../../state/editor-store.ts'
import { cleanStaleSessionMedia, hasAutosavedSession } from '../../services/project-file/autosave.ts'
import { isProjectLoadCancelled } from '../../services/project-file/version-gate.ts'
import {
  endBlockingLoad,
  isLoadingBesideStart,
  markStartupSettled,
  showBootStatus,
  whenUncovered,
} from '../../services/session/boot-screen.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { errorMessageOf, showErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { restoreGpuCheckpoint } from '../../services/session/gpu-recovery.ts'
import { installProject, setSessionRestorable } from '../../services/session/open-project.ts'
import { startSessionAutosave } from '../../services/session/session-autosave.ts'
import { hasStartupProject, openStartupProject } from '../../services/session/startup-project.ts'
import {
  blockingWaveformLoad,
  PATIENCE_MS,
  waitForTasksSettled,
  withTimeout,
} from '../../services/session/task-waits.ts'

const STEP_BUDGET_MS = 4000
const WARNING_SHOWN_MS = 12_000
const STAGES = ['starting', 'fonts', 'session', 'tasks', 'finishing'] as const

let startup: Promise<void> | undefined
/** Never goes back. */
let stageProgress = 0

function advanceTo(progress: number, label: string) {
  stageProgress = Math.max(stageProgress, progress)
  showBootStatus(label, stageProgress)
}

function advance(stage: (typeof STAGES)[number], label: string, fraction = 0) {
  advanceTo((STAGES.indexOf(stage) + Math.min(1, Math.max(0, fraction))) / STAGES.length, label)
}

/** Brings the page from its first paint to a usable editor, once. Never fails. */
function runStartup(): Promise<void> {
  startup ??= start()
    .catch((error: unknown) => console.error('[boot] startup failed:', error))
    .then(() => {
      endBlockingLoad()
      markStartupSettled()
      performance.measure('quorvel:startup', 'quorvel:startup-start')
    })
  return startup
}

async function start() {
  performance.mark('quorvel:startup-start')
  advance('fonts', 'Loading Fonts and Checking Startup')
  const initialProject = editorStore.getState().project
  const [, , hasTemplate, isRecovered] = await Promise.all([
    // The system's fonts stand in for those that don't come.
    withTimeout(document.fonts.ready, 'font loading', STEP_BUDGET_MS).catch(() => {}),
    // An answer that comes after the budget still counts.
    withTimeout(hasAutosavedSession().then(setSessionRestorable), 'session check', STEP_BUDGET_MS).catch(
      logFailure('could not check for a previous session'),
    ),
    withTimeout(hasStartupProject(), 'startup project check', STEP_BUDGET_MS).catch(
      logFailure('could not check for a startup project'),
    ),
    restoreGpuCheckpoint().catch(reportRecovery),
  ])
  advance('session', 'Preparing Project')
  if (isRecovered) await blockingWaveformLoad(editorStore.getState().project)
  const cleanUp = cleanStaleSessionMedia().then(warnOfOtherTab, logFailure('stale session media cleanup failed'))
  // A project that was opened meanwhile, or is being opened, comes first.
  const isUntouched = () => editorStore.getState().project === initialProject && !isLoadingBesideStart()
  if (hasTemplate && !isRecovered && isUntouched()) await openTemplate(cleanUp, isUntouched)
  await passGate()
}

const logFailure = (what: string) => (error: unknown) => {
  console.error(`[boot] ${what}:`, error)
  return false
}

/** All tabs write the same session. The desktop's window is alone. */
function warnOfOtherTab(isOtherOpen: boolean) {
  if (!isOtherOpen || globalThis.quorvel) return
  const text = `${APP_NAME} is open in another tab, too. After a crash only the project changed last can be restored: save both.`
  whenUncovered(() => showStatusMessage(text, 'error', WARNING_SHOWN_MS))
}

function reportRecovery(error: unknown): false {
  showErrorDialog('CPU recovery failed', errorMessageOf(error, 'The checkpoint could not be read.'))
  return false
}

async function openTemplate(cleanUp: Promise<unknown>, isUntouched: () => boolean) {
  advance('session', 'Loading Startup Project', 0.5)
  try {
    await withTimeout(cleanUp, 'stale media cleanup', STEP_BUDGET_MS).catch(() => {})
    const project = await openStartupProject({ isPartOfStartup: true })
    if (!project || !isUntouched()) return
    installProject(project, null)
    await blockingWaveformLoad(project)
  } catch (error) {
    if (!isProjectLoadCancelled(error)) console.error('[boot] could not open the startup project:', error)
  }
}

/** Waits for the first picture and for background tasks, but only for what comes soon: the rest needs no covered editor. */
async function passGate() {
  await waitForRenderer(AbortSignal.timeout(STEP_BUDGET_MS))
  await waitForTasksSettled(AbortSignal.timeout(PATIENCE_MS), (label, progress) =>
    advance('tasks', label, progress ?? 0),
  )
  advance('finishing', 'Finishing Startup', 1)
}

async function waitForRenderer(signal: AbortSignal) {
  if (PreviewRendererStore.get().status !== 'initializing') return
  const label = 'Initializing Renderer'
  advance('tasks', label)
  const [from, begin] = [stageProgress, performance.now()]
  const move = () => {
    const part = Math.min(1, (performance.now() - begin) / STEP_BUDGET_MS)
    advanceTo(from + (0.98 - from) * part, label)
  }
  let idle = 0
  // Each step makes panels that are still being built begin anew, so the bar waits for them.
  const ticks = setInterval(() => {
    cancelIdleCallback(idle)
    idle = requestIdleCallback(move)
  }, 50)
  await whenRendererSettled(signal)
  clearInterval(ticks)
  cancelIdleCallback(idle)
}

/** For the editor's root: starts up, and then keeps the session. */
export function useAppBoot(): void {
  useEffect(() => {
    let end = () => {}
    let isMounted = true
    void runStartup().then(() => {
      if (isMounted) end = startSessionAutosave()
    })
    return () => {
      isMounted = false
      end()
    }
  }, [])
}
