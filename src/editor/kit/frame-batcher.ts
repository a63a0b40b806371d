interface FrameBatcherOptions<Value> {
  merge: (pending: Value | undefined, value: Value) => Value
  apply: (value: Value) => void
  request?: (callback: () => void) => number
  cancelRequest?: (handle: number) => void
}

/** Makes one update a display frame of any number of pointer events. */
export class FrameBatcher<Value> {
  readonly #options: Required<FrameBatcherOptions<Value>>
  #waiting: { value: Value } | null = null
  #handle: number | null = null

  constructor(options: FrameBatcherOptions<Value>) {
    this.#options = {
      request: (callback) => requestAnimationFrame(callback),
      cancelRequest: (handle) => cancelAnimationFrame(handle),
      ...options,
    }
  }

  get pending(): boolean {
    return this.#waiting !== null
  }

  push(value: Value): void {
    this.#waiting = { value: this.#options.merge(this.#waiting?.value, value) }
    this.#handle ??= this.#options.request(() => this.#run())
  }

  /** Applies what waits at once. */
  flush(): void {
    this.#cancelFrame()
    this.#run()
  }

  /** Drops what waits. */
  cancel(): void {
    this.#cancelFrame()
    this.#waiting = null
  }

  #cancelFrame() {
    if (this.#handle !== null) this.#options.cancelRequest(this.#handle)
    this.#handle = null
  }

  #run() {
    this.#handle = null
    const waiting = this.#waiting
    this.#waiting = null
    if (waiting) this.#options.apply(waiting.value)
  }
}
