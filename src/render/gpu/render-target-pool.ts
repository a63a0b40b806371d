import type { RenderTarget, TargetFormat } from './gpu-types.ts'
import { BYTES_PER_PIXEL, createFrameTarget, type GpuRenderTarget } from './render-target.ts'
import { trackedPools, trimFreeTargets } from './target-pool-registry.ts'
import { currentFrame, LONGEST_REST } from './texture-retention.ts'

/** Targets of one size and format, used again and again. Whoever acquires one releases it, on every way out. */
export class RenderTargetPool {
  readonly format: TargetFormat
  readonly #gl: WebGL2RenderingContext
  /** The oldest first. */
  #free: GpuRenderTarget[] = []
  readonly #used = new Set<GpuRenderTarget>()
  #width = 0
  #height = 0

  constructor(gl: WebGL2RenderingContext, format: TargetFormat = 'rgba8') {
    this.#gl = gl
    this.format = format
  }

  get size(): { width: number; height: number } {
    return { width: this.#width, height: this.#height }
  }

  get targetBytes(): number {
    return this.#width * this.#height * BYTES_PER_PIXEL[this.format]
  }

  get freeBytes(): number {
    return this.#free.length * this.targetBytes
  }

  get warmBytes(): number {
    return this.#freeBytesUsedWithin(2)
  }

  get allocatedBytes(): number {
    return (this.#free.length + this.#used.size) * this.targetBytes
  }

  /** How many targets are handed out. */
  get usedCount(): number {
    return this.#used.size
  }

  /** Another size deletes every target, also those in use. */
  setSize(width: number, height: number): void {
    if (width === this.#width && height === this.#height) return
    this.destroy()
    this.#width = width
    this.#height = height
  }

  /** A transparent target. */
  acquire(): RenderTarget {
    trackedPools(this.#gl).add(this)
    const target = this.#free.pop() ?? createFrameTarget(this.#gl, this.#width, this.#height, this.format)
    target.reset()
    target.lastUsed = currentFrame(this.#gl)
    this.#used.add(target)
    return target
  }

  /** Targets of other pools, and those released before, are ignored. */
  release(target: RenderTarget | null | undefined): void {
    if (target && this.#used.delete(target as GpuRenderTarget)) this.#free.push(target as GpuRenderTarget)
  }

  releaseAll(): void {
    this.#free.push(...this.#used)
    this.#used.clear()
    this.trimFree(this.#freeBytesUsedWithin(LONGEST_REST))
    trimFreeTargets(this.#gl)
  }

  /** Deletes the oldest free targets until at most so many bytes are free. */
  trimFree(bytes: number): void {
    const kept = this.targetBytes > 0 ? Math.floor(Math.max(0, bytes) / this.targetBytes) : 0
    const surplus = this.#free.splice(0, Math.max(0, this.#free.length - kept))
    for (const target of surplus) target.delete()
    if (this.#free.length + this.#used.size === 0) trackedPools(this.#gl).delete(this)
  }

  destroy(): void {
    trackedPools(this.#gl).delete(this)
    for (const target of [...this.#free, ...this.#used]) target.delete()
    this.#free = []
    this.#used.clear()
  }

  #freeBytesUsedWithin(frames: number): number {
    const cutoff = currentFrame(this.#gl) - frames
    return this.#free.filter((target) => target.lastUsed >= cutoff).length * this.targetBytes
  }
}
