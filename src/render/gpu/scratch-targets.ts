import type { Steps } from '../../base/cooperative-tasks.ts'
import type { RenderTarget, TargetFormat } from './gpu-types.ts'
import { RenderTargetPool } from './render-target-pool.ts'
import { trimFreeTargets } from './target-pool-registry.ts'

/**
 * Every intermediate picture of an engine. A target belongs to whoever acquired it until it is released, so no two
 * compositions, layers or effects ever share one, however deeply they are nested.
 */
export class ScratchTargets {
  readonly #gl: WebGL2RenderingContext
  readonly #pools = new Map<string, RenderTargetPool>()
  readonly #owners = new WeakMap<RenderTarget, RenderTargetPool>()
  #format: TargetFormat = 'rgba8'

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
  }

  /** The frame's working format. Another one frees all targets. */
  get format(): TargetFormat {
    return this.#format
  }

  set format(format: TargetFormat) {
    if (format !== this.#format) this.destroy()
    this.#format = format
  }

  get usedCount(): number {
    let count = 0
    for (const pool of this.#pools.values()) count += pool.usedCount
    return count
  }

  /** A transparent target. */
  acquire(width: number, height: number, format = this.#format): RenderTarget {
    const key = `${width}x${height} ${format}`
    let pool = this.#pools.get(key)
    if (!pool) {
      pool = new RenderTargetPool(this.#gl, format)
      pool.setSize(width, height)
      this.#pools.set(key, pool)
    }
    const target = pool.acquire()
    this.#owners.set(target, pool)
    return target
  }

  /** Nothing happens to null and to what was released before. */
  release(target: RenderTarget | null | undefined): void {
    if (target) this.#owners.get(target)?.release(target)
  }

  /** Takes back whatever is still handed out, and frees what recent frames didn't use. */
  endFrame(): void {
    for (const pool of this.#pools.values()) pool.releaseAll()
    trimFreeTargets(this.#gl)
    for (const [key, pool] of this.#pools) if (pool.allocatedBytes === 0) this.#pools.delete(key)
  }

  destroy(): void {
    for (const pool of this.#pools.values()) pool.destroy()
    this.#pools.clear()
  }
}

/**
 * The targets that one operation holds. It ends with `releaseAll` in a finally block, so that none is lost when the
 * operation fails or is stopped; its result is handed over before.
 */
export class OwnedTargets {
  readonly #scratch: ScratchTargets
  readonly #held = new Set<RenderTarget>()

  constructor(scratch: ScratchTargets) {
    this.#scratch = scratch
  }

  acquire(width: number, height: number, format?: TargetFormat): RenderTarget {
    return this.take(this.#scratch.acquire(width, height, format))
  }

  /** Becomes the owner of what another operation handed over. */
  take<Target extends RenderTarget | null>(target: Target): Target {
    if (target) this.#held.add(target)
    return target
  }

  release(target: RenderTarget | null): void {
    if (target && this.#held.delete(target)) this.#scratch.release(target)
  }

  /** Holds what an operation made of a target, which may be that very target. */
  replace<Target extends RenderTarget | null>(before: RenderTarget | null, after: Target): Target {
    if (before !== after) this.release(before)
    return this.take(after)
  }

  handOver<Target extends RenderTarget | null>(target: Target): Target {
    if (target) this.#held.delete(target)
    return target
  }

  releaseAll(): void {
    for (const target of this.#held) this.#scratch.release(target)
    this.#held.clear()
  }
}

/**
 * Runs steps that acquire targets through `own`. All but the one that they return are released, also when they fail
 * or are stopped.
 */
export function* ownTargets<Result extends RenderTarget | null, Owned extends OwnedTargets>(
  own: Owned,
  steps: (own: Owned) => Steps<Result>,
): Steps<Result> {
  try {
    return own.handOver(yield* steps(own))
  } finally {
    own.releaseAll()
  }
}
