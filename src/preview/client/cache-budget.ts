import { otherContextsGpuBytes } from '../../render/gpu/gpu-footprint.ts'
import { getFrameCacheBudget } from '../memory-budgets.ts'
import type { RenderThread } from './preview-renderer-store.ts'

const CHECK_MS = 250
const STEP = 16 * 2 ** 20

/** The GPU memory that cached frames may take, as the cache was told last. */
export class CacheBudget {
  readonly #thread: RenderThread
  #told = 0
  #checkedAt = -Infinity

  constructor(thread: RenderThread) {
    this.#thread = thread
  }

  /** To be told to the cache. */
  take(): number {
    this.#told = this.#available()
    return this.#told
  }

  /** Whether it has changed so much that the cache should hear of it. */
  hasMoved(now: number): boolean {
    if (now - this.#checkedAt < CHECK_MS) return false
    this.#checkedAt = now
    return Math.abs(this.#available() - this.#told) >= STEP
  }

  /** A worker doesn't see what the page's own contexts use. */
  #available(): number {
    return Math.max(0, getFrameCacheBudget() - (this.#thread === 'worker' ? otherContextsGpuBytes(null) : 0))
  }
}
