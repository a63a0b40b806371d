import { frameTimeEpsilon } from '../../document/evaluation/frame-index.ts'
import { lastIndexAtOrBefore } from '../optical-flow/frame-brackets.ts'
import type { MediaSample } from './quicktime-table.ts'

/**
 * The middle of the frame that covers a time. Seeking there always gives that frame; a time a hair before a frame's
 * start counts as that frame.
 */
export function conformToFrameGrid(frameTimes: ArrayLike<number> | null, time: number): number {
  if (!frameTimes || frameTimes.length === 0) return time
  const last = frameTimes.length - 1
  const mean = last > 0 ? (frameTimes[last]! - frameTimes[0]!) / last : 1 / 30
  const endOf = (index: number) => frameTimes[index + 1] ?? frameTimes[index]! + mean
  let frame = lastIndexAtOrBefore(frameTimes, time)
  if (frame < last && endOf(frame) - time < frameTimeEpsilon(mean)) frame++
  return (frameTimes[frame]! + endOf(frame)) / 2
}

export function sampleIndexAt(samples: readonly MediaSample[], duration: number, time: number): number {
  const last = samples.length - 1
  const frameDuration = last > 0 ? (samples[last]!.time - samples[0]!.time) / last : duration
  const limit = time + frameTimeEpsilon(frameDuration)
  let low = 0
  let high = last
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if (samples[middle]!.time <= limit) low = middle
    else high = middle - 1
  }
  return Math.max(0, low)
}

/** Ascending, without times that are the same but for rounding. */
export function uniqueSortedTimes(times: Iterable<number>): number[] {
  const sorted = [...times].filter(Number.isFinite).sort((a, b) => a - b)
  return sorted.filter((time, index) => index === 0 || time - sorted[index - 1]! > 1e-6)
}
