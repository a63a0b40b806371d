import { formatTimecode, parseTimecode } from '../../state/time-functions.ts'
import { evaluateArithmetic } from './arithmetic.ts'

export const SCRUB_DRAG_THRESHOLD_PX = 2

/** What decides how a number is rounded, written and read. */
export interface NumberRules {
  min?: number
  max?: number
  integer?: boolean
  /** An angle, which keeps all its decimals. */
  rotation?: boolean
  /** Decimals for rounding (2 when unset) and for display. */
  maxDecimals?: number
  /** Decimals shown when nothing else decides; has no say in rounding. */
  precision?: number
  /** Shows and reads "h:mm:ss:ff" at this frame rate. */
  timecodeFps?: number
  /** Shown behind the number, where it may also be typed. */
  unit?: string
  formatValue?: (value: number) => string
  formatEdit?: (value: number) => string
}

interface Modifiers {
  isFine: boolean
  isSnapping: boolean
}

function roundToDecimals(value: number, places: number): number {
  const scale = 10 ** places
  return Math.round((value + Number.EPSILON) * scale) / scale
}

function snapToMultiple(value: number, step: number): number {
  // Adding 0 turns minus zero into zero.
  return Math.round(value / step) * step + 0
}

export function normalizeScrubValue(value: number, rules: NumberRules): number {
  const { min = -Infinity, max = Infinity, integer, rotation, timecodeFps, maxDecimals = 2 } = rules
  const clamped = Math.min(max, Math.max(min, value))
  if (integer) return Math.round(clamped)
  if (rotation || timecodeFps !== undefined) return clamped
  return roundToDecimals(clamped, maxDecimals)
}

export function scrubDragValue(
  startValue: number,
  dx: number,
  { perPixel = 1, snapDrag }: { perPixel?: number; snapDrag?: number },
  { isFine, isSnapping }: Modifiers,
): number {
  const value = startValue + dx * perPixel * (isFine ? 0.1 : 1)
  return isSnapping && snapDrag ? snapToMultiple(value, snapDrag) : value
}

/** `direction` is 1 for the Up key, −1 for Down. */
export function scrubArrowValue(
  value: number,
  direction: 1 | -1,
  { step = 1, snapDrag }: { step?: number; snapDrag?: number },
  { isFine, isSnapping }: Modifiers,
): number {
  if (!isSnapping || !snapDrag) return value + direction * step * (isFine ? 0.1 : 1)
  const nearest = snapToMultiple(value, snapDrag)
  const isAhead = (nearest - value) * direction >= 1e-9
  return isAhead ? nearest : nearest + direction * snapDrag
}

/** The shortest decimal text, never in exponent notation, which the field couldn't read back. */
export function decimalText(value: number): string {
  const text = String(value)
  if (!text.includes('e')) return text
  return value.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 })
}

/** The text at rest, without the unit. */
export function displayText(value: number, rules: NumberRules): string {
  const { formatValue, timecodeFps, integer, maxDecimals, precision = 1 } = rules
  if (formatValue) return formatValue(value)
  if (timecodeFps !== undefined) return formatTimecode(value, timecodeFps)
  if (integer) return decimalText(Math.round(value))
  if (maxDecimals !== undefined) return decimalText(roundToDecimals(value, maxDecimals))
  // Rounded first, so that −0.04 reads 0.0 and not −0.0.
  return (roundToDecimals(value, precision) + 0).toFixed(precision)
}

/** The text that editing starts with. */
export function editText(value: number, rules: NumberRules): string {
  const { formatEdit, timecodeFps, integer, maxDecimals = 2 } = rules
  if (formatEdit) return formatEdit(value)
  if (timecodeFps !== undefined) return formatTimecode(value, timecodeFps)
  return decimalText(integer ? Math.round(value) : roundToDecimals(value, maxDecimals))
}

/** Null when the text is no number. */
export function parseScrubInput(text: string, { timecodeFps, unit = '' }: NumberRules): number | null {
  if (timecodeFps !== undefined) {
    const seconds = /^(\d*\.?\d+) *s$/i.exec(text.trim())?.[1]
    return parseTimecode(seconds ? `${Math.round(Number(seconds) * Math.round(timecodeFps))}` : text, timecodeFps)
  }
  const [typed, own] = [text.trim(), unit.trim()]
  const hasUnit = own !== '' && typed.toLowerCase().endsWith(own.toLowerCase())
  return evaluateArithmetic(hasUnit ? typed.slice(0, -own.length) : text)
}
