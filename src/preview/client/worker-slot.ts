import { PreviewRendererStore } from './preview-renderer-store.ts'

interface ParkedWorker {
  worker: Worker
  hasFailed: boolean
}

/** The least waits before a failed worker is started again, in milliseconds. */
export const PREVIEW_RESTART_DELAYS = [0, 250, 1000, 2000, 5000] as const

let parked: ParkedWorker | null = null

/** Throws where there are no workers. */
export function spawnPreviewWorker(): Worker {
  return new Worker(new URL('../worker/preview.worker.ts', import.meta.url), {
    type: 'module',
    name: 'composition-preview',
  })
}

/** Keeps a worker that has never got a message for the next client, in place of an earlier one. */
export function parkPreviewWorker(worker: Worker): void {
  parked?.worker.terminate()
  const slot: ParkedWorker = { worker, hasFailed: false }
  worker.onmessage = null
  worker.onmessageerror = null
  worker.onerror = (event) => {
    event.preventDefault()
    slot.hasFailed = true
  }
  parked = slot
}

/** The parked worker, which has loaded its code already, or a new one. */
export function takePreviewWorker(): Worker {
  const slot = parked
  parked = null
  if (slot && !slot.hasFailed) {
    slot.worker.onerror = null
    return slot.worker
  }
  slot?.worker.terminate()
  return spawnPreviewWorker()
}

/** Starts loading the worker's code while the page still starts. */
export function preparePreviewWorker(): void {
  const canHandOver = typeof HTMLCanvasElement.prototype.transferControlToOffscreen === 'function'
  if (parked || typeof Worker !== 'function' || !canHandOver) return
  if (PreviewRendererStore.get().thread === 'worker') parkPreviewWorker(spawnPreviewWorker())
}
