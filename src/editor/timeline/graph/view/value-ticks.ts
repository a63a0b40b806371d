import type { GraphRange } from './graph-scale.ts'

/** The least distance between ticks, and how far beyond the plot they go on. */
const MIN_PX = 28
const MARGIN_PX = 96

/** Ticks are round numbers. With digits left out, neighbours would have the same label. */
const compact = new Intl.NumberFormat('en', { notation: 'compact', maximumSignificantDigits: 12 })
/** Of finer steps, such as years, labels in thousands are no shorter. */
const LEAST_COMPACT_STEP = 100

/** A round number of units that lie far enough apart. */
export function valueTickStep(span: number, pxPerValue: number): number {
  const least = MIN_PX / pxPerValue
  const power = 10 ** Math.floor(Math.log10(least))
  const step = [1, 2, 5, 10].map((factor) => factor * power).find((candidate) => candidate >= least) ?? 10 * power
  return Math.min(step, span)
}

export function valueTicks({ min, max }: GraphRange, step: number, pxPerValue: number): number[] {
  const margin = MARGIN_PX / pxPerValue
  const first = Math.floor((min - margin) / step)
  const count = Math.ceil((max + margin) / step) - first
  // Adding 0 takes the sign from a negative zero.
  return Array.from({ length: count + 1 }, (_, index) => Number(((first + index) * step).toPrecision(12)) + 0)
}

/** The label of a tick, and the number in full where the label is shortened. */
export function formatValueTick(value: number, step: number): { label: string; full: string | null } {
  const decimals = Math.min(6, Math.max(0, -Math.floor(Math.log10(Math.abs(step) || 1))))
  const full = Number.isInteger(value) ? String(value) : value.toFixed(decimals)
  const isShort = Math.abs(value) < 1000 || step < LEAST_COMPACT_STEP
  return isShort ? { label: full, full: null } : { label: compact.format(value), full }
}
