/** What the value axis shows while nothing is plotted. */
export const DEFAULT_VALUE_RANGE = { min: -100, max: 100 }

const SAMPLE_STEPS = 192

/** Dragged values are multiples of 0.0001. */
export function roundGraphValue(value: number): number {
  return Math.round(value * 1e4) / 1e4
}

/** At most two decimals. */
export function formatGraphNumber(value: number): string {
  // Adding 0 takes the sign from a negative zero.
  return String(Number.isFinite(value) ? Number(value.toFixed(2)) + 0 : value)
}

/** Hands over the function's values at evenly spaced times, both ends included. */
export function sampleOverRange<Result>(
  sample: (time: number) => Result,
  [start, end]: readonly [number, number],
  visit: (result: Result) => void,
): void {
  if (!Number.isFinite(start) || !Number.isFinite(end) || end < start) return
  for (let step = 0; step <= SAMPLE_STEPS; step++) visit(sample(start + ((end - start) * step) / SAMPLE_STEPS))
}
