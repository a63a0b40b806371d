/** What the registry needs to know of a pool. */
export interface TrackedPool {
  readonly freeBytes: number
  readonly allocatedBytes: number
  trimFree(bytes: number): void
}

/** What all free targets of one context may hold together. */
const FREE_BYTES = 64 * 1024 * 1024

const poolsOf = new WeakMap<WebGL2RenderingContext, Set<TrackedPool>>()

/** The context's pools that hold targets, in the order in which they came. */
export function trackedPools(gl: WebGL2RenderingContext): Set<TrackedPool> {
  let pools = poolsOf.get(gl)
  if (!pools) poolsOf.set(gl, (pools = new Set()))
  return pools
}

/** Deletes free targets, the first pools' first, until they fit the limit together with what is about to be allocated. */
export function trimFreeTargets(gl: WebGL2RenderingContext, incoming = 0): void {
  const limit = Math.max(0, FREE_BYTES - incoming)
  const pools = [...trackedPools(gl)]
  let total = pools.reduce((sum, pool) => sum + pool.freeBytes, 0)
  for (const pool of pools) {
    if (total <= limit) return
    const before = pool.freeBytes
    pool.trimFree(Math.max(0, before - (total - limit)))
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
