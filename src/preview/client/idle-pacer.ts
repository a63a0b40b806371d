/** Frames drawn ahead on the page's thread take a third of its time. */
const SHARE = 0.33
const MAX_REST_MS = 4000
/** Frames that take longer also wait for a resting pointer. */
const SLOW_MS = 50
const POINTER_REST_MS = 250

interface InputQuery {
  isInputPending?(options: { includeContinuous: boolean }): boolean
}

/** Leaves the page's thread to the user while frames are drawn ahead on it. */
export class IdlePacer {
  #notBefore = 0
  #lastDuration = 0
  #lastPointerMove = -Infinity

  notePointerMove(now: number): void {
    this.#lastPointerMove = now
  }

  /** The user did something: what was measured before says nothing now. */
  noteActivity(): void {
    this.#notBefore = 0
  }

  noteDrawn(now: number, durationMs: number): void {
    this.#lastDuration = durationMs
    this.#notBefore = now + Math.min(MAX_REST_MS, durationMs * (1 / SHARE - 1))
  }

  isFree(now: number, isPlaying: boolean): boolean {
    const { scheduling } = navigator as { scheduling?: InputQuery }
    if (scheduling?.isInputPending?.({ includeContinuous: true })) return false
    if (isPlaying) return true
    const isPointerBusy = this.#lastDuration > SLOW_MS && now - this.#lastPointerMove < POINTER_REST_MS
    return now >= this.#notBefore && !isPointerBusy
  }
}
