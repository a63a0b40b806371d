interface Entry<Value> {
  value: Value
  bytes: number
}

/** Keeps what was used last, as much as fits a number of bytes. */
export class ByteBudgetCache<Key, Value> {
  readonly #budget: number
  readonly #dispose: (value: Value) => void
  /** The longest unused first. */
  readonly #entries = new Map<Key, Entry<Value>>()
  #bytes = 0

  /** `dispose` receives every value that leaves. */
  constructor(budget: number, dispose: (value: Value) => void = () => {}) {
    this.#budget = budget
    this.#dispose = dispose
  }

  get bytes(): number {
    return this.#bytes
  }

  /** The longest unused first. Neither this nor `has` counts as a use. */
  keys(): Key[] {
    return [...this.#entries.keys()]
  }

  has(key: Key): boolean {
    return this.#entries.has(key)
  }

  get(key: Key): Value | undefined {
    const entry = this.#entries.get(key)
    if (!entry) return undefined
    this.#entries.delete(key)
    this.#entries.set(key, entry)
    return entry.value
  }

  /** False for a value that is larger than the whole budget, which stays the caller's. */
  set(key: Key, value: Value, bytes: number): boolean {
    this.delete(key)
    if (bytes > this.#budget) return false
    for (const oldest of this.#entries.keys()) {
      if (this.#bytes + bytes <= this.#budget) break
      this.delete(oldest)
    }
    this.#entries.set(key, { value, bytes })
    this.#bytes += bytes
    return true
  }

  delete(key: Key): void {
    const entry = this.#entries.get(key)
    if (!entry) return
    this.#entries.delete(key)
    this.#bytes -= entry.bytes
    this.#dispose(entry.value)
  }

  clear(): void {
    for (const key of this.keys()) this.delete(key)
  }
}
