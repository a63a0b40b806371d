const WINDOW_MS = 2000
const MAX_CHANGES = 4
const CALM_MS = 1000

/** Rendering that keeps falling behind and catching up makes sound stutter: then it is better silent. */
export class LagMute {
  #wasLagging = false
  #isMuted = false
  #changes: number[] = []
  #calmSince: number | null = null

  isMuted(isLagging: boolean, now: number): boolean {
    if (isLagging !== this.#wasLagging) this.#changes.push(now)
    this.#wasLagging = isLagging
    this.#changes = this.#changes.filter((time) => now - time <= WINDOW_MS)
    if (!this.#isMuted) {
      this.#isMuted = this.#changes.length >= MAX_CHANGES
      this.#calmSince = null
    } else if (isLagging) this.#calmSince = null
    else {
      this.#calmSince ??= now
      if (now - this.#calmSince >= CALM_MS) this.reset()
    }
    return this.#isMuted
  }

  reset(): void {
    this.#wasLagging = false
    this.#isMuted = false
    this.#changes = []
    this.#calmSince = null
  }
}
