import { clamp } from '../../base/clamp.ts'
import type { Composition } from '../../document/records/document-types.ts'

type Timing = Pick<Composition, 'fps' | 'duration'>

export function roundToFrame(time: number, fps: number): number {
  return Math.round(time * fps) / fps
}

/**
 * The times of a property's keyframes, each on its nearest frame. Where there are more of them than frames, as after a
 * change of the frame rate, they keep their distances.
 */
export function keyTimesOnFrames(times: readonly number[], fps: number): readonly number[] {
  const onFrames = times.map((time) => roundToFrame(time, fps))
  if (new Set(onFrames).size === times.length) return onFrames
  const shift = onFrames[0]! - times[0]!
  return times.map((time) => time + shift)
}

/** The end of the frame that is nearest to the time. */
export function frameEndTime(time: number, fps: number): number {
  return roundToFrame(time, fps) + 1 / fps
}

/** The timeline's nearest zoom. */
export function maxPixelsPerSecond(fps: number): number {
  return 40 * Math.max(1, fps)
}

export function clampToCompDuration(comp: Pick<Composition, 'duration'>, time: number): number {
  return Number.isFinite(time) ? clamp(time, 0, comp.duration) : 0
}

export function snapToCompFrame(comp: Timing, time: number): number {
  return clampToCompDuration(comp, comp.fps > 0 ? roundToFrame(time, comp.fps) : time)
}

/** How many frames the timecode counts as a second. */
const framesPerSecond = (fps: number) => Math.max(1, Math.round(fps))

/** "h:mm:ss:ff", without dropped frames. */
export function formatTimecode(time: number, fps: number): string {
  const base = framesPerSecond(fps)
  const signed = Math.round(time * fps)
  const frames = Math.abs(signed)
  const seconds = Math.floor(frames / base)
  const pad = (value: number, digits = 2) => String(value).padStart(digits, '0')
  const frameDigits = Math.max(2, String(base - 1).length)
  const minutes = Math.floor(seconds / 60)
  const sign = signed < 0 ? '-' : ''
  return `${sign}${Math.floor(minutes / 60)}:${pad(minutes % 60)}:${pad(seconds % 60)}:${pad(frames - seconds * base, frameDigits)}`
}

/** Reads from the right: frames, seconds, minutes, hours. Null for what isn't a timecode. */
export function parseTimecode(text: string, fps: number): number | null {
  const parts = text.split(/[:;.\s]+/).filter((part) => part !== '')
  const values = parts.map(Number)
  if (values.length === 0 || values.some((value) => !Number.isFinite(value) || value < 0)) return null
  const [frames = 0, seconds = 0, minutes = 0, hours = 0] = values.reverse()
  return ((3600 * hours + 60 * minutes + seconds) * framesPerSecond(fps) + frames) / fps
}

type RulerUnit = 'frames' | 'seconds' | 'minutesSeconds' | 'minutes'

/**
 * A second of the timecode, which is whole frames long. The ruler counts in it, so that its ticks lie on frames and
 * agree with the timecode at 29.97 frames a second, too.
 */
const rulerSecond = (fps: number) => (fps > 0 ? framesPerSecond(fps) / fps : 1)

export function formatTimeLabel(time: number, unit: RulerUnit, fps: number): string {
  const seconds = time / rulerSecond(fps)
  switch (unit) {
    case 'frames':
      return `${Math.round(time * fps)}f`
    case 'minutes':
      return `${Math.round(seconds / 60)}m`
    case 'minutesSeconds': {
      const whole = Math.round(seconds)
      return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}s`
    }
    default:
      return `${Number(seconds.toFixed(2))}s`
  }
}

/** Those that make less than a second. */
const RULER_FRAMES = [1, 2, 3, 4, 5, 6, 8, 10, 12, 15, 20, 24, 30, 40, 48, 50, 60]
/** In seconds, for what has no frames. */
const RULER_FRACTIONS = [0.02, 0.04, 0.1, 0.2, 0.5]
const RULER_SECONDS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800]
const HOUR = 3600

/** Seconds between the ticks of the ruler, which are at least 40 pixels apart. */
export function rulerStep(pixelsPerSecond: number, fps: number): number {
  const least = 40 / pixelsPerSecond
  const frames = RULER_FRAMES.filter((count) => count < framesPerSecond(fps))
  const fractions = fps > 0 ? frames.map((count) => count / fps) : RULER_FRACTIONS
  const second = rulerSecond(fps)
  const steps = [...fractions, ...RULER_SECONDS.map((seconds) => seconds * second)]
  return steps.find((step) => step >= least) ?? HOUR * second * Math.ceil(least / HOUR / second)
}

export function rulerUnit(step: number, visibleSeconds: number, fps: number): RulerUnit {
  const seconds = Number((step / rulerSecond(fps)).toPrecision(9))
  if (seconds < 1) return 'frames'
  if (seconds >= 60) return 'minutes'
  return visibleSeconds > 60 ? 'minutesSeconds' : 'seconds'
}

/** To the nearest tick, which is a frame. */
export function snapToRulerStep(time: number, pixelsPerSecond: number, duration: number, fps: number): number {
  const step = rulerStep(pixelsPerSecond, fps)
  const ticks = Math.round(Number((time / step).toPrecision(9)))
  return clamp(fps > 0 ? roundToFrame(ticks * step, fps) : ticks * step, 0, duration)
}
