import { isPositiveFinite } from '../../document/evaluation/frame-index.ts'

const PROBED_PACKETS = 240

/** Frames per second of a video, from the headers of its first packets. */
export async function probeFrameRate(url: string): Promise<number> {
  const { ALL_FORMATS, Input, UrlSource } = await import('mediabunny')
  const input = new Input({ formats: ALL_FORMATS, source: new UrlSource(url) })
  try {
    const track = await input.getPrimaryVideoTrack()
    if (!track) throw new Error('No video track found')
    const { averagePacketRate } = await track.computePacketStats(PROBED_PACKETS)
    if (!isPositiveFinite(averagePacketRate)) throw new Error('Unable to determine source frame rate')
    return averagePacketRate
  } finally {
    input.dispose()
  }
}
