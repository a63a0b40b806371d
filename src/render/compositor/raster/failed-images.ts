/** Memory may only have been short for a moment. */
const RETRY_MS = 5000

/** The images that couldn't be read at their address, which are left alone for a while. */
export class FailedImages {
  readonly #failures = new Map<string, { url: string; at: number }>()

  add(key: string, url: string): void {
    this.#failures.set(key, { url, at: performance.now() })
  }

  has(key: string, url: string): boolean {
    const failure = this.#failures.get(key)
    return failure?.url === url && performance.now() - failure.at < RETRY_MS
  }

  keys(): Iterable<string> {
    return this.#failures.keys()
  }

  delete(key: string): void {
    this.#failures.delete(key)
  }

  clear(): void {
    this.#failures.clear()
  }
}
