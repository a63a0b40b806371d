import { abortableWait } from '../../../base/cooperative-tasks.ts'
import { TaskList } from '../../../base/task-list.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { ensureAssetPcm } from '../../../sound/audio-analysis.ts'
import { beginBlockingLoad, endBlockingLoad, showBootStatus } from './boot-screen.ts'

/** Tasks often start one another; they have settled when there was none for so long. */
const QUIET_MS = 150
/** What takes longer than this goes on behind the open editor. */
export const PATIENCE_MS = 1000

type Report = (label: string, progress: number | null) => void

/** Settles like the promise, or rejects when the budget runs out first. */
export function withTimeout<Result>(promise: Promise<Result>, label: string, budgetMs: number): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`[boot] ${label} exceeded its ${budgetMs}ms budget`)), budgetMs)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

/** Resolves once no background task has run for a moment, or when stopped. Meanwhile reports the first of them. */
export function waitForTasksSettled(signal?: AbortSignal, report: Report = showBootStatus): Promise<void> {
  return new Promise((resolve) => {
    let quiet: ReturnType<typeof setTimeout> | undefined
    const end = () => {
      clearTimeout(quiet)
      stopListening()
      signal?.removeEventListener('abort', end)
      resolve()
    }
    const look = () => {
      const { tasks } = TaskList.get()
      clearTimeout(quiet)
      const [first] = tasks
      if (!first) quiet = setTimeout(end, QUIET_MS)
      else report(first.label + (tasks.length > 1 ? ` (+${tasks.length - 1} more)` : ''), first.progress)
    }
    const stopListening = TaskList.subscribe(look)
    signal?.addEventListener('abort', end)
    if (signal?.aborted) end()
    else look()
  })
}

/**
 * Decodes the sound of a project that was just opened, so that short ones have their waveforms from the start. The rest
 * follows while the editor is in use: nobody waits for hours of footage.
 */
export async function blockingWaveformLoad({ assets }: Project): Promise<void> {
  const audible = assets.filter(
    ({ type, objectUrl, hasAudio }) => objectUrl && (type === 'audio' || (type === 'video' && hasAudio !== false)),
  )
  if (audible.length === 0 && TaskList.get().tasks.length === 0) return
  const patience = AbortSignal.timeout(PATIENCE_MS)
  const label = 'Generating Audio Waveforms'
  beginBlockingLoad(label)
  try {
    for (const [index, asset] of audible.entries()) {
      if (patience.aborted) return
      showBootStatus(`${label} (${index}/${audible.length})`, index / audible.length)
      await abortableWait(ensureAssetPcm(asset.id, asset.objectUrl), patience).catch(() => {})
    }
    await waitForTasksSettled(patience)
  } finally {
    endBlockingLoad()
  }
}
