/*
 * Runs the decoder over three handmade samples and compares the pixels it draws.
 */
import { expect, it } from 'vitest'
import { QuickTimeRleDecoder } from './quicktime-animation.ts'

it('builds frames from the changes since a keyframe, in any order', async () => {
  // Two pixels of 24 bits: the keyframe sets both, the second sample the right one, the third is empty.
  const key = [0, 0, 0, 0, 0, 0, 1, 2, 10, 10, 10, 20, 20, 20, 0xff]
  const change = [0, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 1, 0, 0, 2, 1, 90, 90, 90, 0xff]
  const samples = [key, change, [0, 0, 0, 0, 0, 0, 0]]
  let offset = 0
  // The samples lie end to end, at 0, 15 and 35.
  const table = samples.map(({ length: size }, time) => ({ offset: (offset += size) - size, size, time }))
  const decoder = new QuickTimeRleDecoder(new Blob([Uint8Array.from(samples.flat())]), table, [0], {
    width: 2,
    height: 1,
    depth: 24,
  })
  const { signal } = new AbortController()
  const read = async (index: number) => {
    const context = new OffscreenCanvas(2, 1).getContext('2d')!
    context.drawImage(await decoder.frameAt(index, signal), 0, 0)
    return [...context.getImageData(0, 0, 2, 1).data]
  }
  const [first, second] = [
    [10, 10, 10, 255, 20, 20, 20, 255],
    [10, 10, 10, 255, 90, 90, 90, 255],
  ]
  // Frame 2 first applies all samples, frame 0 then has to start over from the keyframe, and frame
  // 1 goes on from there.
  expect([await read(2), await read(0), await read(1)]).toEqual([second, first, second])
  await expect(read(3)).rejects.toThrow('RLE frame out of range')
})
