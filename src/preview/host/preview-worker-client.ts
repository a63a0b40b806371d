import { GPU_RESTORED_EVENT } from './gpu-events.ts'
import type { PreviewEditor } from './preview-editor.ts'
import { setPreviewLoading } from './preview-renderer-store.ts'
import { createWorkerCanvas } from './worker-canvas.ts'
import { PreviewWorkerInstance, type WorkerFailure, type WorkerInstanceOptions } from './worker-instance.ts'
import { PREVIEW_RESTART_DELAYS } from './worker-slot.ts'

const MAX_TRANSFER_FAILURES = 3
const MAX_UNSUPPORTED_FAILURES = 3
/** A worker that never got this far in so many starts never will. */
const MAX_EARLY_CRASHES = 5
/** The resolution with which the user continues after the GPU was lost. */
const RECOVERY_RESOLUTION = 0.25

export interface PreviewWorkerClientOptions {
  editor: PreviewEditor
  /** The page's own canvas; later surfaces are laid over it. */
  canvas: HTMLCanvasElement
  /** Told once. */
  onReady(): void
  /** The worker can't be used here. The client has already ended. */
  onFallback(): void
  createSurface?: (newest: HTMLCanvasElement) => HTMLCanvasElement | null
  startInstance?: (options: WorkerInstanceOptions) => { destroy(): void }
}

/** Keeps a preview worker running for one viewport: restarts it, recovers from a lost GPU, or gives it up. */
export class PreviewWorkerClient {
  readonly #options: PreviewWorkerClientOptions
  /** Created ones, oldest first. */
  #surfaces: HTMLCanvasElement[] = []
  #instance: { destroy(): void } | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #restarts = 0
  #failures = { transfer: 0, unsupported: 0, crash: 0 }
  #wasEverUp = false
  #isRecovering = false
  #isStopped = false

  constructor(options: PreviewWorkerClientOptions) {
    this.#options = options
    this.#start(options.canvas)
  }

  destroy(): void {
    if (this.#isStopped) return
    this.#isStopped = true
    clearTimeout(this.#timer)
    this.#instance?.destroy()
    for (const surface of this.#surfaces) surface.remove()
    setPreviewLoading(false)
  }

  #start(surface: HTMLCanvasElement) {
    const { editor, startInstance = (options) => new PreviewWorkerInstance(options) } = this.#options
    const onUp = () => this.#onUp(surface)
    const onFail = (reason: WorkerFailure) => this.#onFail(reason, surface)
    this.#instance = null
    try {
      this.#instance = startInstance({ editor, surface, onUp, onFail })
    } catch (error) {
      console.error('[preview] worker could not be started:', error)
      // The owner must have this client before it hears of its end.
      queueMicrotask(() => onFail('transfer'))
    }
  }

  #startAnew() {
    const { canvas, createSurface = createWorkerCanvas } = this.#options
    const surface = createSurface(this.#surfaces.at(-1) ?? canvas)
    if (!surface) return this.#fallBack()
    this.#surfaces.push(surface)
    this.#start(surface)
  }

  #onUp(surface: HTMLCanvasElement) {
    if (this.#isStopped) return
    this.#restarts = 0
    this.#failures = { transfer: 0, unsupported: 0, crash: 0 }
    const place = this.#surfaces.indexOf(surface)
    if (place >= 0) {
      surface.style.opacity = ''
      for (const older of this.#surfaces.splice(0, place)) older.remove()
    }
    if (this.#isRecovering) window.dispatchEvent(new Event(GPU_RESTORED_EVENT))
    this.#isRecovering = false
    if (this.#wasEverUp) return
    this.#wasEverUp = true
    this.#options.onReady()
  }

  #onFail(reason: WorkerFailure, surface: HTMLCanvasElement) {
    if (this.#isStopped) return
    this.#instance = null
    if (reason === 'context-lost') return void this.#recoverGpu()
    const count = ++this.#failures[reason]
    const isHopeless =
      reason === 'transfer'
        ? surface === this.#options.canvas || count >= MAX_TRANSFER_FAILURES
        : !this.#wasEverUp && count >= (reason === 'crash' ? MAX_EARLY_CRASHES : MAX_UNSUPPORTED_FAILURES)
    if (isHopeless) this.#fallBack()
    else this.#restart()
  }

  async #recoverGpu() {
    const { editor } = this.#options
    this.#isRecovering = true
    setPreviewLoading(true)
    const isRestarting = await editor.recoverGpu().catch(() => false)
    if (isRestarting || this.#isStopped) return
    editor.setPreviewResolution(Math.min(editor.getState().previewResolution, RECOVERY_RESOLUTION))
    this.#restart()
  }

  #restart() {
    const delay = PREVIEW_RESTART_DELAYS[this.#restarts] ?? PREVIEW_RESTART_DELAYS.at(-1)!
    this.#restarts++
    setPreviewLoading(true)
    this.#timer = setTimeout(() => this.#startAnew(), delay)
  }

  #fallBack() {
    this.destroy()
    this.#options.onFallback()
  }
}
