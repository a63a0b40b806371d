import type { Input } from 'mediabunny'
import { isPositiveFinite } from '../../document/evaluation/frame-index.ts'
import { readContainer } from '../../sound/media-container.ts'
import { readFrameIndex } from '../frames/frame-index.ts'

const PROBED_PACKETS = 240

/** Frames per second of a video, from the headers of its first packets. */
export function probeFrameRate(url: string): Promise<number> {
  return readContainer(url, frameRateOf)
}

export async function frameRateOf(input: Input): Promise<number> {
  const track = await input.getPrimaryVideoTrack()
  if (!track) throw new Error('No video track found')
  const { fps } = await readFrameIndex(input, track, PROBED_PACKETS)
  // A single frame tells the rate by how long it lasts.
  const rate = isPositiveFinite(fps) ? fps : (await track.computePacketStats(1)).averagePacketRate
  if (!isPositiveFinite(rate)) throw new Error('Unable to determine source frame rate')
  return rate
}
