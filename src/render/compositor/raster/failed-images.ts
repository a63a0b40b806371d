/** Memory may only have been short for a moment. */
const FIRST_REST_MS = 5000

interface Failure {
  url: string
  at: number
  restMs: number
}

/** Images that couldn't be read at their address. They are left alone for a while, and twice as long each time. */
export class FailedImages {
  readonly #failures = new Map<string, Failure>()

  add(key: string, url: string): void {
    const earlier = this.#failures.get(key)
    const restMs = earlier?.url === url ? 2 * earlier.restMs : FIRST_REST_MS
    this.#failures.set(key, { url, at: performance.now(), restMs })
  }

  has(key: string, url: string): boolean {
    const failure = this.#failures.get(key)
    return failure?.url === url && performance.now() < failure.at + failure.restMs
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
