import { nextTask } from '../../../base/cooperative-tasks.ts'
import { startTask } from '../../../base/task-list.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'

/** Tells how far one part of a task has come, from 0 to 1. */
export interface ProgressReporter {
  /** Without a text, the one before stays. */
  report(fraction: number, text?: string): void
  /** The same, and lets the page breathe when the task has run for long. */
  step(fraction: number, text?: string): Promise<void>
  /** For the work between two fractions of this one. */
  slice(from: number, to: number): ProgressReporter
}

/** The page shows nothing new for as long at most. */
const BUSY_MS = 32
const MESSAGE_MS = 6000

/** Runs a command that may take long. Meanwhile the status bar shows its progress, and the editor takes no input. */
export async function runProgressTask<Result>(
  label: string,
  job: (reporter: ProgressReporter) => Promise<Result>,
): Promise<Result> {
  const task = startTask(label, 0, { blocking: true })
  let lastPause = performance.now()
  async function breathe() {
    if (performance.now() - lastPause < BUSY_MS) return
    await nextFrame()
    lastPause = performance.now()
  }
  function reporterFor(start: number, end: number): ProgressReporter {
    const map = (fraction: number) =>
      start + (end - start) * (Number.isFinite(fraction) ? Math.min(1, Math.max(0, fraction)) : 0)
    const report = (fraction: number, text?: string) => task.update(map(fraction), text)
    return {
      report,
      step(fraction, text) {
        report(fraction, text)
        return breathe()
      },
      slice: (from, to) => reporterFor(map(from), map(to)),
    }
  }
  try {
    return await job(reporterFor(0, 1))
  } finally {
    task.done()
  }
}

/** Hidden pages have no frames, yet go on working. */
async function nextFrame(): Promise<void> {
  if (typeof requestAnimationFrame === 'function') {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, 100)
      requestAnimationFrame(() => {
        clearTimeout(timer)
        resolve()
      })
    })
  }
  await nextTask()
}

export function showCommandResult(text: string, tone: 'info' | 'error' = 'info'): void {
  showStatusMessage(text, tone, MESSAGE_MS)
}

/** `area` names the command in the console. */
export function showCommandFailure(area: string, text: string, error: unknown): void {
  console.error(`[${area}] failed`, error)
  const reason = error instanceof Error ? error.message : ''
  showCommandResult(reason ? `${text}: ${reason}` : text, 'error')
}
