interface Usage {
  bytes: number
  lastUsed: number
}

interface ContextRecord {
  frame: number
  retentions: Set<TextureRetention>
}

const records = new WeakMap<WebGL2RenderingContext, ContextRecord>()

/** What all caches of one context may keep between frames. */
const RETAINED_BYTES = 96 * 1024 * 1024
/** What so many frames haven't used goes even when there is room: most of it belongs to what was removed. */
export const LONGEST_REST = 1000

function recordOf(gl: WebGL2RenderingContext): ContextRecord {
  let record = records.get(gl)
  if (!record) records.set(gl, (record = { frame: 0, retentions: new Set() }))
  return record
}

/** How much a cache holds on the GPU, and when each entry was last used. Each cache owns one. */
export class TextureRetention {
  readonly #evictEntry: (key: string) => void
  readonly #usages = new Map<string, Usage>()
  readonly #record: ContextRecord

  /** `evictEntry` deletes the cache's entry and its texture. */
  constructor(gl: WebGL2RenderingContext, evictEntry: (key: string) => void) {
    this.#evictEntry = evictEntry
    this.#record = recordOf(gl)
    this.#record.retentions.add(this)
  }

  /** Tells that the key is used in this frame; `bytes` is given when its texture is new. */
  touch(key: string, bytes?: number): void {
    const usage = this.#usages.get(key)
    if (!usage) {
      this.#usages.set(key, { bytes: bytes ?? 0, lastUsed: this.#record.frame })
      return
    }
    usage.lastUsed = this.#record.frame
    if (bytes !== undefined) usage.bytes = bytes
  }

  /** For owners that delete the entry themselves. */
  forget(key: string): void {
    this.#usages.delete(key)
  }

  clear(): void {
    this.#usages.clear()
  }

  get bytes(): number {
    let total = 0
    for (const usage of this.#usages.values()) total += usage.bytes
    return total
  }

  entries(): IterableIterator<[string, Readonly<Usage>]> {
    return this.#usages.entries()
  }

  evictUnusedSince(frame: number): void {
    for (const [key, { lastUsed }] of this.#usages) if (lastUsed < frame) this.evict(key)
  }

  evict(key: string): void {
    this.#usages.delete(key)
    this.#evictEntry(key)
  }
}

/** The number of the context's current frame. What was used in it or the two before counts as in use. */
export function currentFrame(gl: WebGL2RenderingContext): number {
  return records.get(gl)?.frame ?? 0
}

export function retainedTextureBytes(gl: WebGL2RenderingContext): number {
  let total = 0
  for (const retention of records.get(gl)?.retentions ?? []) total += retention.bytes
  return total
}

/**
 * Ends a frame: entries that rested for very long are evicted. While the context's caches hold more than the budget, so
 * are those that none of the last three frames used, the oldest first.
 */
export function evictRetainedTextures(gl: WebGL2RenderingContext, budget = RETAINED_BYTES): void {
  const record = recordOf(gl)
  const cutoff = record.frame - 2
  record.frame++
  for (const retention of record.retentions) retention.evictUnusedSince(record.frame - LONGEST_REST)
  let total = retainedTextureBytes(gl)
  if (total <= budget) return
  const old = [...record.retentions].flatMap((retention) =>
    [...retention.entries()]
      .filter(([, usage]) => usage.lastUsed < cutoff)
      .map(([key, usage]) => ({ retention, key, ...usage })),
  )
  old.sort((a, b) => a.lastUsed - b.lastUsed)
  for (const { retention, key, bytes } of old) {
    if (total <= budget) return
    retention.evict(key)
    total -= bytes
  }
}
