import { lastIndexAtOrBefore } from '../../base/ascending-values.ts'
import { frameTimeEpsilon } from '../../document/evaluation/frame-index.ts'

function meanFrameDuration(times: readonly number[]): number {
  return times.length > 1 ? (times.at(-1)! - times[0]!) / (times.length - 1) : 1 / 30
}

/** The frame that covers a time. One that begins a hair or its file's `rounding` later counts as begun. */
export function sampleIndexAt(times: readonly number[], time: number, rounding = 0): number {
  return lastIndexAtOrBefore(times, time + rounding + frameTimeEpsilon(meanFrameDuration(times)))
}

/** Of `count` frames the last whole one at or before an index, or else the first after it; -1 when all are damaged. */
export function nearestWholeFrame(index: number, damaged: ReadonlySet<number>, count: number): number {
  let nearest = index
  while (damaged.has(nearest)) nearest--
  if (nearest >= 0) return nearest
  for (nearest = index; damaged.has(nearest); nearest++);
  return nearest < count ? nearest : -1
}

/** A player that seeks there always shows that frame. */
export function middleOfFrame(times: readonly number[], index: number): number {
  const start = times[index]!
  return (start + (times[index + 1] ?? start + meanFrameDuration(times))) / 2
}

/** Ascending, without times that are the same but for rounding. */
export function uniqueSortedTimes(times: Iterable<number>): number[] {
  const sorted = [...times].filter(Number.isFinite).sort((a, b) => a - b)
  return sorted.filter((time, index) => index === 0 || time - sorted[index - 1]! > 1e-6)
}
