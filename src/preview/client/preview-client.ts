import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { GPU_RESTORED_EVENT } from './gpu-events.ts'
import { watchGpuReturn } from './gpu-return.ts'
import type { PreviewEditor } from './preview-editor.ts'
import { type RenderThread, setPreviewLoading } from './preview-renderer-store.ts'
import { PreviewInstance, type PreviewFailure, type PreviewInstanceOptions } from './preview-instance.ts'
import { createSurface, revealSurface } from './preview-surface.ts'
import { PREVIEW_RESTART_DELAYS } from './worker-slot.ts'

/** What failed so often in a row won't work; once it did, only handing over a surface can become hopeless. */
const MAX_FAILURES = { transfer: 3, unsupported: 3, crash: 5 } as const
/** The resolution with which the user continues after the GPU was lost. */
const RECOVERY_RESOLUTION = 0.25

type Instance = Pick<PreviewInstance, 'engine' | 'destroy'>

interface PreviewClientOptions {
  editor: PreviewEditor
  /** Where frames are drawn. */
  thread: RenderThread
  /** The page's own canvas; later surfaces are laid over it. */
  canvas: HTMLCanvasElement
  /** Told once. */
  onReady: () => void
  /** Frames can't be drawn there. The client has already ended. */
  onGiveUp: (reason: PreviewFailure) => void
  /** For tests. */
  startInstance?: (options: PreviewInstanceOptions) => Instance
}

/** Keeps one viewport's preview running: restarts what failed, recovers from a lost GPU, or gives up. */
export class PreviewClient {
  readonly #options: PreviewClientOptions
  /** Created ones, oldest first. */
  #surfaces: HTMLCanvasElement[] = []
  #instance: Instance | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #restarts = 0
  #failures = { transfer: 0, unsupported: 0, crash: 0 }
  #wasEverUp = false
  #isRecovering = false
  #isStopped = false

  constructor(options: PreviewClientOptions) {
    this.#options = options
    this.#start(options.canvas)
  }

  /** The engine, when it is on this thread. */
  get engine(): RenderEngine | null {
    return this.#instance?.engine ?? null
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
    const { editor, thread, startInstance = (options) => new PreviewInstance(options) } = this.#options
    const onUp = () => this.#onUp(surface)
    const onFail = (reason: PreviewFailure) => this.#onFail(reason, surface)
    this.#instance = null
    try {
      this.#instance = startInstance({ editor, thread, surface, onUp, onFail })
    } catch (error) {
      console.error('[preview] worker could not be started:', error)
      // The owner must have this client before it hears of its end.
      queueMicrotask(() => onFail('transfer'))
    }
  }

  #startAnew() {
    const { canvas, thread } = this.#options
    const surface = createSurface(this.#surfaces.at(-1) ?? canvas, thread)
    if (!surface) return this.#giveUp('transfer')
    this.#surfaces.push(surface)
    this.#start(surface)
  }

  #onUp(surface: HTMLCanvasElement) {
    if (this.#isStopped) return
    this.#restarts = 0
    this.#failures = { transfer: 0, unsupported: 0, crash: 0 }
    const place = this.#surfaces.indexOf(surface)
    for (const older of this.#surfaces.splice(0, Math.max(0, place))) older.remove()
    revealSurface(surface)
    if (this.#isRecovering) window.dispatchEvent(new Event(GPU_RESTORED_EVENT))
    this.#isRecovering = false
    if (this.#wasEverUp) return
    this.#wasEverUp = true
    this.#options.onReady()
  }

  #onFail(reason: PreviewFailure, surface: HTMLCanvasElement) {
    if (this.#isStopped) return
    this.#instance = null
    if (reason === 'context-lost') return void this.#recoverGpu()
    const count = ++this.#failures[reason]
    const isFirst = surface === this.#options.canvas
    const isHopeless = count >= MAX_FAILURES[reason] && (reason === 'transfer' || !this.#wasEverUp)
    if (isHopeless || (reason === 'transfer' && isFirst)) this.#giveUp(reason)
    else this.#restart()
  }

  async #recoverGpu() {
    const { editor } = this.#options
    this.#isRecovering = true
    setPreviewLoading(true)
    // The preview starts again only after the user's answer, who is to know before it that the GPU is back.
    const stopWatching = watchGpuReturn()
    const isRestarting = await editor.recoverGpu().catch(() => false)
    stopWatching()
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

  #giveUp(reason: PreviewFailure) {
    this.destroy()
    this.#options.onGiveUp(reason)
  }
}
