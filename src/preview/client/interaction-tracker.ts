import {
  getAdaptivePreviewFloor,
  getAdaptivePreviewSensitivity,
  isAdaptivePreviewEnabled,
} from '../performance-settings.ts'

/** After this much rest the preview is exact again. */
const REST_MS = 300

/** What the user is doing, which decides how finely the preview is drawn and when frames are drawn ahead. */
export class InteractionTracker {
  lastActivity = -Infinity
  isPointerHeld = false
  /** Whether the preview is drawn coarser, to keep up. */
  isDegraded = false
  #settings = readSettings()
  #scrubSteps = 0
  #lastScrub = -Infinity

  get floor(): number {
    return this.#settings.floor
  }

  readSettings(): void {
    this.#settings = readSettings()
    this.isDegraded = false
  }

  noteActivity(now: number): void {
    this.lastActivity = now
  }

  isResting(now: number): boolean {
    return now - this.lastActivity >= REST_MS
  }

  /** The playhead was moved while paused. */
  noteScrub(now: number): void {
    this.#scrubSteps = now - this.#lastScrub <= REST_MS ? this.#scrubSteps + 1 : 1
    this.#lastScrub = now
    this.noteActivity(now)
  }

  get isScrubbing(): boolean {
    return this.#scrubSteps >= 2
  }

  reset(): void {
    this.isDegraded = false
    this.#scrubSteps = 0
  }

  /** `isInteractive` tells that this tick shows an edit or a step of a scrub. */
  update(now: number, isPlaying: boolean, isInteractive: boolean, isSlow: (limitMs: number) => boolean): void {
    const { isEnabled, sensitivity } = this.#settings
    const isCalm = !this.isPointerHeld && now - this.lastActivity > REST_MS
    if (!isEnabled || isPlaying || isCalm) this.isDegraded = false
    else if (isInteractive && isSlow(sensitivity)) this.isDegraded = true
  }
}

function readSettings() {
  return {
    isEnabled: isAdaptivePreviewEnabled(),
    floor: getAdaptivePreviewFloor(),
    sensitivity: getAdaptivePreviewSensitivity(),
  }
}
