import { canvasColorSpace, type DisplayedColors } from '../../render/compositor/color/displayed-colors.ts'
import { tintFactors, videoMatrixOf } from './video-matrix.ts'

/**
 * A small picture of a frame as `VideoPlaneReader` makes them. The browser would let the GPU draw it, and the thread would
 * wait for all that a render has asked of the GPU before. The frame may be closed meanwhile.
 */
export async function reducedFrame(frame: VideoFrame, longerSide: number): Promise<ImageData> {
  const own = frame.clone()
  try {
    const { codedWidth: width, codedHeight: height } = own
    const step = Math.max(1, Math.round(Math.max(width, height) / longerSide))
    const bytes = new Uint8Array(own.allocationSize())
    const colors = own.colorSpace as unknown as DisplayedColors
    return reducePlanes(bytes, await own.copyTo(bytes), { width, height, step, colors })
  } finally {
    own.close()
  }
}

interface Reduction {
  width: number
  height: number
  /** So many pixels become one. */
  step: number
  colors: DisplayedColors
}

/** From video range. Four pixels of each step are enough for a mean. */
function reducePlanes(bytes: Uint8Array, planes: PlaneLayout[], { width, height, step, colors }: Reduction): ImageData {
  const [luma, blue, red] = planes as [PlaneLayout, PlaneLayout, PlaneLayout]
  const image = new ImageData(Math.max(1, Math.floor(width / step)), Math.max(1, Math.floor(height / step)), {
    colorSpace: canvasColorSpace(colors),
  })
  const factors = tintFactors(videoMatrixOf(colors.primaries))
  const { data } = image
  const half = step >> 1
  const below = half * luma.stride
  let at = 0
  for (let y = 0; y < image.height; y++) {
    const row = luma.offset + y * step * luma.stride
    const tintRow = (y * step) >> 1
    for (let x = 0; x < image.width; x++) {
      const pixel = row + x * step
      const tint = (x * step) >> 1
      const sum = bytes[pixel]! + bytes[pixel + half]! + bytes[pixel + below]! + bytes[pixel + below + half]!
      const light = 0.291096 * (sum - 64)
      const u = bytes[blue.offset + tintRow * blue.stride + tint]! - 128
      const v = bytes[red.offset + tintRow * red.stride + tint]! - 128
      data[at++] = light + factors.red[0] * v
      data[at++] = light + factors.blue[0] * u + factors.red[1] * v
      data[at++] = light + factors.blue[1] * u
      data[at++] = 255
    }
  }
  return image
}
