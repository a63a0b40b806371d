/*
 * Packs frame numbers into runs whose ends are both included, and looks up or cuts frames in them.
 */
import type { FrameRange } from '../preview-protocol.ts'

/** Runs of neighbouring frames, ascending. */
export function toFrameRanges(frames: Iterable<number>): FrameRange[] {
  const ranges: FrameRange[] = []
  for (const frame of [...frames].toSorted((a, b) => a - b)) {
    const last = ranges.at(-1)
    // Duplicates stay within the run: 3, 4, 4, 7 give [3, 4] and [7, 7].
    if (last && frame <= last[1] + 1) last[1] = frame
    else ranges.push([frame, frame])
  }
  return ranges
}

export function rangesHold(ranges: readonly FrameRange[] | undefined, frame: number): boolean {
  return !!ranges?.some(([from, to]) => from <= frame && frame <= to)
}

/** What is left of the runs without the frames `from` to `to`. */
export function withoutFrames(ranges: readonly FrameRange[], from: number, to: number): FrameRange[] {
  return ranges.flatMap(([start, end]): FrameRange[] => {
    // Cutting 4 to 6 out of [1, 9] leaves [1, 3] and [7, 9]; infinite bounds leave nothing.
    if (end < from || start > to) return [[start, end]]
    return [
      ...(start < from ? [[start, from - 1] as FrameRange] : []),
      ...(end > to ? [[to + 1, end] as FrameRange] : []),
    ]
  })
}
