import { expect, it } from 'vitest'
import type { Layer } from '../../../document/records/layer-types.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { largestDifference } from '../../testing/pass-bench.ts'
import { box, scene } from '../../testing/scene-bench.ts'

const SIZE = { width: 160, height: 90 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

const draw = createFrameTrials()

const card = (x: number, y: number, changes: Partial<Layer>) =>
  box(SIZE, { at: { x, y }, size: { x: 64, y: 14 }, color: WHITE, ...changes })

const moved = effect('transform-fx', { position: { x: 60, y: 0 }, rotation: 20, scale: { x: 100, y: 100 } })
const matte = card(-50, 30, { id: 'matte', visible: false, effects: [moved] })

it.each([
  ['an inverted fill', [card(-300, 30, { effects: [effect('fill', { invert: 1, color: WHITE })] })]],
  ['a strong glow', [card(48, 36, { effects: [effect('glow', { radius: 8, exposure: 9 })] })]],
  ['a matte', [card(20, 30, { matteLayerId: matte.id }), matte]],
])('the border of the frame changes nothing of %s', async (_name, layers) => {
  const frame = { comp: scene(SIZE.width, SIZE.height, layers), time: 0 }
  const image = await draw(frame)
  expect(Math.max(...image.data)).toBeGreaterThan(0)
  expect(largestDifference(image, await draw(frame, 'withRoom'))).toBeLessThanOrEqual(2)
})
