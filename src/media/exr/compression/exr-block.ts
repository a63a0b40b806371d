import type { ExrChannel } from '../exr-types.ts'

/** The scan lines or the tile that one chunk of a file holds. */
export interface ExrBlock {
  width: number
  height: number
  /** All of the file's, in its order. */
  channels: readonly ExrChannel[]
}

/** The samples of one channel of a block. */
export interface Plane {
  samples: DataView
  /** Bytes from one row to the next. */
  stride: number
  isHalf: boolean
}

/** Answers a plane for each channel; it may leave out those that aren't color. */
export type Decompress = (packed: Uint8Array, block: ExrBlock) => (Plane | undefined)[]

export const DAMAGED = 'This EXR file is damaged or cut off.'
export const UNUSUAL_DWA = 'This EXR uses a form of DWA compression that is not supported. Save it with ZIP or PIZ.'

export function viewOf({ buffer, byteOffset, byteLength }: ArrayBufferView, start = 0): DataView {
  return new DataView(buffer, byteOffset + start, byteLength - start)
}

/** Without compression. */
export function blockBytes({ width, height, channels }: ExrBlock): number {
  return width * height * channels.reduce((sum, { bytes }) => sum + bytes, 0)
}

/** As a file stores them without compression: row by row, and in each row one channel after the other. */
export function interleavedPlanes(data: Uint8Array, block: ExrBlock): Plane[] {
  if (data.length !== blockBytes(block)) throw new Error(DAMAGED)
  let end = 0
  return block.channels.map(({ bytes }) => {
    const samples = viewOf(data, end)
    end += block.width * bytes
    return { samples, stride: data.length / block.height, isHalf: bytes === 2 }
  })
}

/** The value of each 16-bit float, by its bits. */
export const HALF_VALUES = new Float32Array(0x10000).map((_, bits) => {
  const [sign, exponent, fraction] = [bits >> 15 ? -1 : 1, (bits >> 10) & 31, (bits & 1023) / 1024]
  if (exponent === 31) return fraction ? NaN : sign * Infinity
  return sign * (exponent ? 2 ** (exponent - 15) * (1 + fraction) : 2 ** -14 * fraction)
})
