import { abortableWait } from '../../base/cooperative-tasks.ts'
import { GpuMemoryError } from '../../render/gpu/gpu-memory-error.ts'

interface FrameInFlight {
  fence: WebGLSync
  startedAt: number | null
  onDone: (renderMs: number) => void
}

interface Waiter {
  resolve: () => void
  reject: (error: unknown) => void
}

const POLL_MS = 4

/** Keeps the thread from running ahead of the GPU: only so many frames may be unfinished at a time. */
export class GpuFrameQueue {
  readonly #gl: WebGL2RenderingContext
  readonly #onFailure: (error: unknown) => void
  readonly #limit: () => number
  readonly #frames: FrameInFlight[] = []
  #waiters: Waiter[] = []
  #failure: Error | null = null
  #timer: ReturnType<typeof setTimeout> | null = null

  constructor(gl: WebGL2RenderingContext, onFailure: (error: unknown) => void, limit: () => number) {
    this.#gl = gl
    this.#onFailure = onFailure
    this.#limit = limit
  }

  /** Resolves when one more frame may be drawn. */
  acquire(signal?: AbortSignal): Promise<void> {
    this.#retire()
    if (this.#failure) return Promise.reject(this.#failure)
    if (this.#frames.length < this.#limit()) return Promise.resolve()
    const waiting = new Promise<void>((resolve, reject) => this.#waiters.push({ resolve, reject }))
    return abortableWait(waiting, signal)
  }

  /** Everything drawn so far is one frame. With a start time, `onDone` gets the milliseconds until it was finished. */
  submit(startedAt: number | null, onDone: (renderMs: number) => void = () => {}): void {
    if (this.#failure) return
    const fence = this.#gl.fenceSync(this.#gl.SYNC_GPU_COMMANDS_COMPLETE, 0)
    if (!fence) return this.#fail(new GpuMemoryError('Worker GPU fence allocation failed.'))
    this.#frames.push({ fence, startedAt, onDone })
    this.#gl.flush()
    this.#poll()
  }

  destroy(): void {
    if (!this.#failure) this.#fail(new Error('Worker GPU queue was destroyed.'), false)
  }

  #poll() {
    this.#timer ??= setTimeout(() => {
      this.#timer = null
      this.#retire()
      if (this.#frames.length > 0) this.#poll()
    }, POLL_MS)
  }

  /** Lets go of the frames that the GPU has finished. */
  #retire() {
    const gl = this.#gl
    for (let frame = this.#frames[0]; frame; frame = this.#frames[0]) {
      const status = gl.clientWaitSync(frame.fence, 0, 0)
      if (status === gl.TIMEOUT_EXPIRED && !gl.isContextLost()) break
      if (gl.isContextLost()) return this.#fail(new GpuMemoryError('GPU context lost while waiting for completion.'))
      if (status === gl.WAIT_FAILED) return this.#fail(new Error('Worker GPU wait failed.'))
      this.#frames.shift()
      gl.deleteSync(frame.fence)
      if (frame.startedAt !== null) frame.onDone(Math.max(1, performance.now() - frame.startedAt))
    }
    if (this.#frames.length >= this.#limit()) return
    for (const { resolve } of this.#waiters.splice(0)) resolve()
  }

  #fail(error: Error, isReported = true) {
    if (this.#failure) return
    this.#failure = error
    if (this.#timer) clearTimeout(this.#timer)
    for (const { fence } of this.#frames.splice(0)) this.#gl.deleteSync(fence)
    for (const { reject } of this.#waiters.splice(0)) reject(error)
    if (isReported) this.#onFailure(error)
  }
}
