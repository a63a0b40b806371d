import { expect, it } from 'vitest'
import { uploadByteTexture, uploadImageTexture } from '../../gpu/texture-uploads.ts'
import { bytesAt, passBench } from '../../testing/pass-bench.ts'
import { FrameConverter } from './frame-pixels.ts'

it.each(['bt709', 'pq', 'hlg'])('%s film has the colors of a GPU where there is none', async (transfer) => {
  const { gl, target, read } = passBench()
  const surface = target(8, 8)
  const planes = Uint16Array.from({ length: 96 }, (_unused, at) => (at < 64 ? 400 : at < 80 ? 490 : 530))
  const colorSpace: object = { primaries: 'bt2020', transfer, matrix: 'bt709', fullRange: false }
  const format = 'I420P10' as VideoPixelFormat
  const frame = new VideoFrame(planes, { format, codedWidth: 8, codedHeight: 8, timestamp: 0, colorSpace })
  uploadImageTexture(gl, surface.texture, frame, false)
  const uploaded = bytesAt(read(surface), 4, 4)
  const pixels = await new FrameConverter(gl).convert(frame)
  if (pixels) uploadByteTexture(gl, surface.texture, { ...pixels, data: pixels.data as Uint8Array })
  frame.close()
  expect(bytesAt(read(surface), 4, 4)).toEqual(uploaded.map((value) => expect.closeTo(value, -0.7)))
  surface.delete()
})

type Rgb = readonly [red: number, green: number, blue: number]

/** A film frame of one colour, in the primaries of the film, as any encoder makes it. */
function frameOf([red, green, blue]: Rgb, primaries: string): VideoFrame {
  const light = 0.2126 * red + 0.7152 * green + 0.0722 * blue
  const planes = [
    (219 * light) / 255 + 16,
    (112 * (blue - light)) / 0.9278 / 255 + 128,
    (112 * (red - light)) / 0.7874 / 255 + 128,
  ]
  const data = Uint8Array.from({ length: 96 }, (_unused, at) => Math.round(planes[at < 64 ? 0 : at < 80 ? 1 : 2]!))
  const colorSpace = { primaries, transfer: 'bt709', matrix: 'bt709', fullRange: false } as VideoColorSpaceInit
  return new VideoFrame(data, { format: 'I420', codedWidth: 8, codedHeight: 8, timestamp: 0, colorSpace })
}

it.each<[string, Rgb, Rgb]>([
  ['bt709', [0, 0, 255], [0, 0, 255]],
  ['bt709', [40, 90, 200], [40, 90, 200]],
  ['bt709', [128, 128, 128], [128, 128, 128]],
  // What sRGB calls 228, 87, 46.
  ['smpte432', [212, 97, 62], [228, 87, 46]],
])('%s film shows %j alike with and without a GPU', async (primaries, color, shown) => {
  const { gl, target, read } = passBench()
  const unknown = { getExtension: () => null } as unknown as WebGL2RenderingContext
  for (const converter of [new FrameConverter(gl), new FrameConverter(unknown)]) {
    const surface = target(8, 8)
    const frame = frameOf(color, primaries)
    const pixels = await converter.convert(frame)
    if (pixels?.data instanceof Uint8Array) uploadByteTexture(gl, surface.texture, { ...pixels, data: pixels.data })
    else uploadImageTexture(gl, surface.texture, pixels?.data ?? frame, false)
    frame.close()
    converter.giveBack(pixels)
    // Without a GPU, the browser's conversion of other primaries is a little off in blue.
    const [red, green, blue] = bytesAt(read(surface), 4, 4)
    expect([red, green]).toEqual([expect.closeTo(shown[0], -0.7), expect.closeTo(shown[1], -0.7)])
    expect(Math.abs(blue! - shown[2])).toBeLessThanOrEqual(primaries === 'bt709' ? 2 : 8)
    surface.delete()
  }
})
