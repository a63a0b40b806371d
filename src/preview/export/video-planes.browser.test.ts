/*
 * Compares the planes that the GPU makes of a small picture with the same planes worked out in
 * plain arithmetic. The picture mixes opaque and faint pixels over a colored background and lies
 * inside a larger texture, so wrong offsets or blending would show up in the bytes.
 */
import { expect, it } from 'vitest'
import { passBench, picture, type Pixel } from '../../render/testing/pass-bench.ts'
import { VideoPlaneReader } from './video-planes.ts'

// Neither a whole number of packed pixels wide, nor with an even number of rows of tints.
const [WIDTH, HEIGHT] = [10, 6]
const BACKGROUND = { r: 0, g: 0.4, b: 1, a: 1 }
const straightAt = (x: number, y: number): Pixel => [x / 10, y / 6, ((x + y) % 3) / 2, (x * 5 + y * 3) % 4 ? 1 : 0.2]

/**
 * With one pixel missing, coordinates stop at the frame's last column and row, which are thus
 * repeated to fill the even-sided planes.
 */
function expectedPlanes(missing: number): number[] {
  const weighed = (x: number, y: number, weights: number[]) => {
    const [r, g, b, a] = straightAt(Math.min(x, WIDTH - 1 - missing), Math.min(y, HEIGHT - 1 - missing))
    const behind = [BACKGROUND.r, BACKGROUND.g, BACKGROUND.b]
    return [r, g, b].reduce((sum, value, k) => sum + weights[k]! * (value * a + behind[k]! * (1 - a)), 0)
  }
  const plane = (step: number, base: number, weights: number[]) =>
    Array.from({ length: (WIDTH * HEIGHT) / step ** 2 }, (_unused, index) => {
      // For a tint plane with a step of 2, index 7 gives x = 14 % 10 = 4 and y = floor(14 / 10) *
      // 2 = 2. With a step of 1 the four samples are the same pixel, so their mean changes
      // nothing.
      const [x, y] = [(index * step) % WIDTH, Math.floor((index * step) / WIDTH) * step]
      const four = [0, step - 1].flatMap((dy) => [0, step - 1].map((dx) => weighed(x + dx, y + dy, weights)))
      return base + four.reduce((sum, value) => sum + value) / 4
    })
  return [
    ...plane(1, 16, [46.6, 156.6, 15.8]),
    ...plane(2, 128, [-25.7, -86.3, 112]),
    ...plane(2, 128, [112, -101.7, -10.3]),
  ]
}

it.each([
  [false, 0],
  [true, 0],
  [false, 1],
  [true, 1],
])('makes the planes of a frame with room round it; premultiplied: %s, odd: %i', async (isPremultiplied, missing) => {
  const { gl, upload } = passBench()
  const target = upload(
    picture(WIDTH + 5, HEIGHT + 3, (x, y) => {
      const [r, g, b, a] = straightAt(Math.max(0, x - 3), Math.max(0, y - 1))
      return isPremultiplied ? [r * a, g * a, b * a, a] : [r, g, b, a]
    }),
  )
  const reader = new VideoPlaneReader(gl, WIDTH, HEIGHT, { primaries: 'bt709', transfer: 'bt709' })
  reader.convert(
    { target, isPremultiplied, shown: { x: 3, y: 1, w: WIDTH - missing, h: HEIGHT - missing } },
    BACKGROUND,
  )
  const frame = await reader.read({ timestamp: 0, duration: 0.04 })
  const bytes = new Uint8Array(frame.allocationSize())
  // Without a layout, copyTo packs the rows tightly, so the bytes line up with the expected list.
  await frame.copyTo(bytes)
  frame.close()
  reader.destroy()
  target.delete()
  expect(Math.max(...expectedPlanes(missing).map((value, index) => Math.abs(value - bytes[index]!)))).toBeLessThan(1.5)
})
