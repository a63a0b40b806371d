const PING_MS = 15_000
const PONG_MS = 5_000
const MAX_PINGS = 8

interface HeartbeatLink {
  /** Answers the ping's id. */
  ping(): number
  isWaiting(): boolean
  onDead(): void
}

/** Finds out that the worker no longer answers. Runs only while something is expected of it. */
export class Heartbeat {
  readonly #link: HeartbeatLink
  #timer: ReturnType<typeof setTimeout> | undefined
  #expected: number | null = null
  #pings = 0

  constructor(link: HeartbeatLink) {
    this.#link = link
  }

  arm(): void {
    this.stop()
    this.#timer = setTimeout(() => this.#ping(), PING_MS)
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#expected = null
  }

  /** The worker did something, not only answer. */
  noteProgress(): void {
    this.#pings = 0
  }

  notePong(id: number): void {
    if (id !== this.#expected) return
    this.stop()
    if (this.#link.isWaiting()) this.arm()
  }

  #ping() {
    if (++this.#pings > MAX_PINGS) return this.#link.onDead()
    this.#expected = this.#link.ping()
    this.#timer = setTimeout(() => this.#link.onDead(), PONG_MS)
  }
}
