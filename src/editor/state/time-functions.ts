import { clamp } from '../../base/clamp.ts'
import type { Composition } from '../../document/records/document-types.ts'

type Timing = Pick<Composition, 'fps' | 'duration'>

export function roundToFrame(time: number, fps: number): number {
  return Math.round(time * fps) / fps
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

/** "h:mm:ss:ff", without dropped frames. */
export function formatTimecode(time: number, fps: number): string {
  const base = Math.max(1, Math.round(fps))
  const frames = Math.round(time * fps)
  const seconds = Math.floor(frames / base)
  const pad = (value: number, digits = 2) => String(value).padStart(digits, '0')
  const frameDigits = Math.max(2, String(base - 1).length)
  const minutes = Math.floor(seconds / 60)
  return `${Math.floor(minutes / 60)}:${pad(minutes % 60)}:${pad(seconds % 60)}:${pad(frames - seconds * base, frameDigits)}`
}

/** Reads from the right: frames, seconds, minutes, hours. Null for what isn't a timecode. */
export function parseTimecode(text: string, fps: number): number | null {
  const parts = text.split(/[:;.\s]+/).filter((part) => part !== '')
  const values = parts.map(Number)
  if (values.length === 0 || values.some((value) => !Number.isFinite(value) || value < 0)) return null
  const [frames = 0, seconds = 0, minutes = 0, hours = 0] = values.reverse()
  return ((3600 * hours + 60 * minutes + seconds) * Math.max(1, Math.round(fps)) + frames) / fps
}

export type RulerUnit = 'frames' | 'seconds' | 'minutesSeconds' | 'minutes'

export function formatTimeLabel(time: number, unit: RulerUnit, fps: number): string {
  switch (unit) {
    case 'frames':
      return `${Math.round(time * fps)}f`
    case 'minutes':
      return `${Math.round(time / 60)}m`
    case 'minutesSeconds': {
      const seconds = Math.round(time)
      return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}s`
    }
    default:
      return `${Number(time.toFixed(2))}s`
  }
}

const RULER_FRACTIONS = [0.02, 0.04, 0.1, 0.2, 0.5]
const RULER_SECONDS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800]
const HOUR = 3600

/** The numbers of frames that go into a second, so that every full second has its tick. */
function framesInSecond(fps: number): number[] {
  const rate = Math.round(fps)
  return Array.from({ length: Math.floor(rate / 2) }, (_, index) => index + 1).filter((count) => rate % count === 0)
}

/** Seconds between the ticks of the ruler, which are at least 40 pixels apart. */
export function rulerStep(pixelsPerSecond: number, fps: number): number {
  const least = 40 / pixelsPerSecond
  const fractions = fps > 0 ? framesInSecond(fps).map((count) => count / fps) : RULER_FRACTIONS
  return [...fractions, ...RULER_SECONDS].find((step) => step >= least) ?? HOUR * Math.ceil(least / HOUR)
}

export function rulerUnit(step: number, visibleSeconds: number): RulerUnit {
  if (step < 1) return 'frames'
  if (step >= 60) return 'minutes'
  return visibleSeconds > 60 ? 'minutesSeconds' : 'seconds'
}

/** To the nearest tick, free of the noise of binary fractions. */
export function snapToRulerStep(time: number, pixelsPerSecond: number, duration: number, fps: number): number {
  const step = rulerStep(pixelsPerSecond, fps)
  const ticks = Math.round(Number((time / step).toPrecision(9)))
  return clamp(Number((ticks * step).toPrecision(12)), 0, duration)
}
