/** What the registry needs to know of a pool. */
interface TrackedPool {
  readonly freeBytes: number
  readonly allocatedBytes: number
  /** Free targets that one of the last three frames used. */
  readonly warmBytes: number
  trimFree(bytes: number): void
}

/** What all free targets of one context may hold together. */
const FREE_BYTES = 64 * 1024 * 1024
/** The same for targets that the next frame will most likely need again. */
const WARM_BYTES = 512 * 1024 * 1024

const poolsOf = new WeakMap<WebGL2RenderingContext, Set<TrackedPool>>()

/** The context's pools that hold targets, in the order in which they came. */
export function trackedPools(gl: WebGL2RenderingContext): Set<TrackedPool> {
  let pools = poolsOf.get(gl)
  if (!pools) poolsOf.set(gl, (pools = new Set()))
  return pools
}

/**
 * Deletes free targets, the first pools' first, until they fit the limit together with what is about to be allocated.
 * Those that recent frames used have a higher limit, so that an animation doesn't allocate in every frame.
 */
export function trimFreeTargets(gl: WebGL2RenderingContext, incoming = 0): void {
  trimTo(gl, FREE_BYTES - incoming, (pool) => pool.warmBytes)
  trimTo(gl, WARM_BYTES - incoming, () => 0)
}

function trimTo(gl: WebGL2RenderingContext, limit: number, sparedBytes: (pool: TrackedPool) => number) {
  const pools = [...trackedPools(gl)]
  let total = pools.reduce((sum, pool) => sum + pool.freeBytes, 0)
  for (const pool of pools) {
    const surplus = total - Math.max(0, limit)
    if (surplus <= 0) return
    const before = pool.freeBytes
    pool.trimFree(Math.max(sparedBytes(pool), before - surplus))
    total -= before - pool.freeBytes
  }
}

export function trimAllFreeTargets(gl: WebGL2RenderingContext): void {
  for (const pool of [...trackedPools(gl)]) pool.trimFree(0)
}

export function poolBytes(gl: WebGL2RenderingContext): number {
  let total = 0
  for (const pool of trackedPools(gl)) total += pool.allocatedBytes
  return total
}
