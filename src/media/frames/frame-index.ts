import type { Input, InputVideoTrack } from 'mediabunny'
import { frameTimeEpsilon } from '../../document/evaluation/frame-index.ts'
import { mediaStartOf } from '../../sound/media-container.ts'
import { uniqueSortedTimes } from './frame-grid.ts'

/** When the frames of a film begin. */
export interface FrameIndex {
  /** As the file has them, ascending. */
  stored: readonly number[]
  /** The same frames in media time. */
  times: readonly number[]
  /** How much later than meant a frame may begin, because the file rounds its times. */
  rounding: number
  /** The mean where it varies; not finite for a single frame. */
  fps: number
}

/** Null where the frames' numbers tell when they begin. */
export function unevenFrameTimes({ times, rounding }: FrameIndex, fps: number): number[] | null {
  const isEven = times.every((time, at) => Math.abs(time - at / fps) <= rounding + frameTimeEpsilon(1 / fps))
  return isEven ? null : times.map((time) => time - rounding)
}

/** Packets come in the order of decoding: among the last ones of a part, some frames are still missing. */
const REORDERED_FRAMES = 16

/** From the headers of the packets, or of the first so many; nothing is decoded. */
export async function readFrameIndex(input: Input, track: InputVideoTrack, limit = Infinity): Promise<FrameIndex> {
  const { EncodedPacketSink } = await import('mediabunny')
  const found: number[] = []
  for await (const { timestamp } of new EncodedPacketSink(track).packets(undefined, undefined, {
    metadataOnly: true,
  })) {
    if (found.push(timestamp) >= limit + REORDERED_FRAMES) break
  }
  const stored = uniqueSortedTimes(found).slice(0, limit)
  return frameIndexOf(stored, await mediaStartOf(input), 1 / (await track.getTimeResolution()))
}

/** Matroska and WebM store whole milliseconds. Frames that keep a usual rate but for that get their exact times back. */
export function frameIndexOf(stored: readonly number[], start: number, tick: number): FrameIndex {
  const first = stored[0] ?? 0
  const mean = (stored.length - 1) / ((stored.at(-1) ?? 0) - first)
  const errorAt = (fps: number) =>
    stored.reduce((most, time, at) => Math.max(most, Math.abs(time - first - at / fps)), 0)
  const rounding = Math.min(tick, 0.25 / mean || 0)
  const [whole, slowed] = [Math.round(mean), Math.round(mean * 1.001) / 1.001]
  const fps = errorAt(slowed) < errorAt(whole) ? slowed : whole
  if (errorAt(fps) <= rounding + 1e-6) {
    return { stored, times: stored.map((_, at) => first - start + at / fps), rounding: 0, fps }
  }
  return { stored, times: stored.map((time) => time - start), rounding, fps: mean }
}
