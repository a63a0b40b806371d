import type { EncodedPacket } from 'mediabunny'
import type { VideoMatrix } from './video-matrix.ts'

/** Of three bits, as the format numbers them. */
const COLOR_SPACES: Record<VideoMatrix, number> = { bt709: 2, 'bt2020-ncl': 5 }

/**
 * Writes into a VP9 key frame how its planes were made. Chromium leaves that out for some colours, and players then take
 * an older way. The frame is changed in place.
 */
export function describeVp9Colors({ type, data }: Pick<EncodedPacket, 'type' | 'data'>, matrix: VideoMatrix): void {
  // Of profile 0 and shown at once; a start code follows the first byte, and then the colour space.
  const isPlainKeyFrame = type === 'key' && (data[0]! & 0b1111_1100) === 0b1000_0000 && data[1] === 0x49
  if (isPlainKeyFrame) data[4] = (data[4]! & 0b0001_1111) | (COLOR_SPACES[matrix] << 5)
}
