/**
 * Long work as a generator: it pauses at each `yield` and returns its result at the end.
 * It may yield its progress, 0 to 1. Inner work is run with `yield*`.
 */
export type Steps<Result> = Generator<number | void, Result, void>

/** Called after every step; returns a promise when the work must wait, for example for the GPU. */
type WaitHook = () => Promise<unknown> | undefined | void

interface RunOptions {
  sliceMs?: number
  /** Told the newest progress at the end of a slice. */
  onProgress?: (progress: number) => void
}

const SLICE_MS = 4

/**
 * Runs the steps in slices, with a turn of the event loop between them. Rejects with the signal's reason as soon
 * as it is set. The steps' own clean-up has run when the promise settles.
 */
export async function runSteps<Result>(
  steps: Steps<Result>,
  signal: AbortSignal,
  waitHook?: WaitHook,
  { sliceMs = SLICE_MS, onProgress }: RunOptions = {},
): Promise<Result> {
  try {
    let deadline = performance.now() + sliceMs
    let progress: number | undefined
    for (;;) {
      signal.throwIfAborted()
      const step = steps.next()
      signal.throwIfAborted()
      const wait = waitHook?.()
      if (wait) await abortableWait(wait, signal)
      signal.throwIfAborted()
      if (step.done) return step.value
      if (typeof step.value === 'number') progress = step.value
      if (performance.now() < deadline) continue
      if (progress !== undefined) onProgress?.(progress)
      await abortableWait(nextTask(), signal)
      deadline = performance.now() + sliceMs
    }
  } finally {
    closeSteps(steps)
  }
}

/** Runs all steps at once, for callers that nothing needs to interrupt. */
export function runStepsSync<Result>(steps: Steps<Result>): Result {
  let step = steps.next()
  while (!step.done) step = steps.next()
  return step.value
}

function closeSteps<Result>(steps: Steps<Result>) {
  // Clean-up that pauses itself is run to its end. The returned value is never read.
  let step = steps.return(undefined as Result)
  while (!step.done) step = steps.next()
}

/** Settles like the promise, or rejects with the signal's reason, whichever comes first. */
export function abortableWait<Result>(promise: Promise<Result>, signal?: AbortSignal): Promise<Result> {
  if (!signal) return promise
  return new Promise<Result>((resolve, reject) => {
    const abort = () => reject(signal.reason)
    if (signal.aborted) abort()
    else signal.addEventListener('abort', abort, { once: true })
    promise.then(
      (result) => {
        signal.removeEventListener('abort', abort)
        resolve(result)
      },
      (error: unknown) => {
        signal.removeEventListener('abort', abort)
        reject(error)
      },
    )
  })
}

/** Lets queued messages, input and painting have their turn. Unlike nested timers, it is never held back. */
export function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
