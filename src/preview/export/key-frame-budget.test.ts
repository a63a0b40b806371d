import { expect, it } from 'vitest'
import { KeyFrameBudget } from './key-frame-budget.ts'

/** How many of a second's frames become key frames, at 1000 bytes a frame, with an encoder that holds three frames. */
function keyFramesOf(budget: KeyFrameBudget, size: { key: number; delta: number }): number {
  const encoding: ('key' | 'delta')[] = []
  let count = 0
  for (let frame = 0; frame < 30; frame++) {
    const type = budget.takeFrame() ? 'key' : 'delta'
    if (type === 'key') count++
    encoding.push(type)
    const done = encoding.length > 3 && encoding.shift()
    if (done) budget.noteEncoded({ type: done, byteLength: size[done] })
  }
  for (const type of encoding) budget.noteEncoded({ type, byteLength: size[type] })
  return count
}

it('has as many key frames as the bit rate has room for', () => {
  const budget = new KeyFrameBudget(8 * 1000 * 30, 30)
  expect(keyFramesOf(budget, { key: 900, delta: 100 })).toBe(30)
  const inFull = { key: 5000, delta: 1000 }
  // Those that were taken before the first of them showed its size.
  expect(keyFramesOf(budget, inFull)).toBeLessThan(6)
  expect(keyFramesOf(budget, inFull)).toBe(0)
  // Soon after a scene that took more than its share.
  expect(keyFramesOf(budget, { key: 900, delta: 100 })).toBeGreaterThan(4)
  expect(keyFramesOf(budget, { key: 3000, delta: 50 })).toBeGreaterThan(6)
})
