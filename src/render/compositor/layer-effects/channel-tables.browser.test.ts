import { expect, it } from 'vitest'
import { curvePath } from '../../effects/catalogue/curve-values.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { box, nested, scene } from '../../testing/scene-bench.ts'

const SIZE = { width: 128, height: 64 }
const TEAL = { r: 0.2, g: 0.5, b: 0.6, a: 1 }

const draw = createFrameTrials()

it('gives a row of tone effects the very colours that they have one by one', async () => {
  const colors = scene(SIZE.width, SIZE.height, [
    box(SIZE, { size: { x: 100, y: 64 }, color: TEAL, effects: [effect('grain')] }),
  ])
  const effects = [
    effect('curves', {
      redCurve: curvePath({ x: 0, y: 0.2 }, { x: 1, y: 0.8 }),
      rgbCurve: curvePath({ x: 0, y: 0 }, { x: 0.4, y: 0.7 }, { x: 1, y: 1 }),
      alphaCurve: curvePath({ x: 0, y: 0 }, { x: 1, y: 0.5 }),
    }),
    effect('exposure', { exposure: 0.4 }),
    effect('brightness-contrast', { contrast: 30 }),
    effect('invert', { channel: 1 }),
  ]
  const frame = {
    comp: scene(SIZE.width, SIZE.height, [nested(SIZE, colors, { effects })]),
    compositions: [colors],
    time: 0,
  }
  const image = await draw(frame)
  expect(new Set(image.data).size).toBeGreaterThan(50)
  expect(image).toEqual(await draw(frame, 'withoutShortcuts'))
})
