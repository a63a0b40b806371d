import { expect, it } from 'vitest'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { largestDifference } from '../../testing/pass-bench.ts'
import { box, scene } from '../../testing/scene-bench.ts'

const SIZE = { width: 160, height: 90 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

const draw = createFrameTrials()

it.each([
  ['a soft shadow that falls to the inside', 10, 30, effect('drop-shadow', { distance: 30, softness: 40 })],
  ['a soft shadow inside', 4, 4, effect('inner-shadow', { distance: 15, softness: 30 })],
  ['the inverted fill of a layer that is gone', -300, 30, effect('fill', { invert: 1, color: WHITE })],
])('the border of the frame changes nothing of %s', async (_name, x, y, applied) => {
  const layer = box(SIZE, { at: { x, y }, size: { x: 64, y: 14 }, color: WHITE, effects: [applied] })
  const frame = { comp: scene(SIZE.width, SIZE.height, [layer]), time: 0 }
  const image = await draw(frame)
  expect(Math.max(...image.data)).toBeGreaterThan(0)
  expect(largestDifference(image, await draw(frame, 'withRoom'))).toBeLessThanOrEqual(2)
})
