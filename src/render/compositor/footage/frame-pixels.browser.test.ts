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
  if (pixels) uploadByteTexture(gl, surface.texture, pixels)
  frame.close()
  expect(bytesAt(read(surface), 4, 4)).toEqual(uploaded.map((value) => expect.closeTo(value, -0.7)))
  surface.delete()
})
