import { expect, it } from 'vitest'
import { reducedFrame } from './reduced-frame.ts'

/** Red on the left, blue on the right. */
function createFrame(width: number, height: number): VideoFrame {
  const bytes = new Uint8Array(width * height * 1.5)
  const planes = [
    [63, 32],
    [102, 240],
    [240, 118],
  ] as const
  let at = 0
  for (const [plane, [left, right]] of planes.entries()) {
    const [w, h] = plane === 0 ? [width, height] : [width / 2, height / 2]
    for (let i = 0; i < w * h; i++) bytes[at++] = i % w < w / 2 ? left : right
  }
  return new VideoFrame(bytes, { format: 'I420', codedWidth: width, codedHeight: height, timestamp: 0 })
}

it.each([
  [64, 36, 1],
  [32, 18, 2],
  [16, 9, 4],
])('makes a picture of %i × %i pixels of a closed frame, in its colors', async (width, height, step) => {
  const frame = createFrame(64, 36)
  const reducing = reducedFrame(frame, 64 / step)
  frame.close()
  const image = await reducing
  const colorAt = (x: number) => [...image.data.subarray(4 * x, 4 * x + 4)].map((value) => Math.round(value / 16))
  expect([image.width, image.height, colorAt(0), colorAt(width - 1)]).toEqual([
    ...[width, height],
    ...[
      [16, 0, 0, 16],
      [0, 0, 16, 16],
    ],
  ])
})
