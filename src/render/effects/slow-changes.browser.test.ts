import { expect, it } from 'vitest'
import type { EvaluatedParams } from '../../document/records/evaluated-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { drawEffect } from '../testing/effect-bench.ts'
import { effect } from '../testing/layer-effects.ts'
import { largestDifference, picture, type Picture } from '../testing/pass-bench.ts'
import { box, renderScene, scene } from '../testing/scene-bench.ts'

// What is animated slowly must not pop: no step of a number may change the picture much more than its neighbours do.

/** Strokes as fine as letters have, with nothing between them. */
const strokes = picture(96, 64, (x, y) =>
  x > 20 && x < 76 && y > 12 && y < 52 && (x * 3 + y) % 19 < 8 ? [1, 0.6, (x % 16) / 16, 1] : [0, 0, 0, 0],
)

/** Of 255 in the mean. */
function difference(a: Picture, b: Picture): number {
  return (255 * a.data.reduce((sum, value, at) => sum + Math.abs(value - b.data[at]!), 0)) / a.data.length
}

it.each<[id: string, param: string, around: number, step: number, others?: EvaluatedParams]>([
  ['turbulent-displace', 'complexity', 2, 0.1, { size: 30, amount: 10 }],
  ['fractal-noise', 'complexity', 2, 0.1, { scale: 15 }],
])('%s changes evenly with its %s, around %d', (id, param, around, step, others = {}) => {
  const images = [-2.5, -1.5, -0.5, 0.5, 1.5, 2.5].map((steps) =>
    drawEffect(id, strokes, { ...others, [param]: around + steps * step }, { format: 'rgba32f' }),
  )
  const steps = images.slice(1).map((image, index) => difference(image, images[index]!))
  expect(Math.min(...steps)).toBeGreaterThan(0)
  expect(Math.max(...steps) / Math.min(...steps)).toBeLessThan(3)
})

it('keeps the grain of long blurs in place when the picture gets a larger buffer', async () => {
  const size = { width: 160, height: 96 }
  const white = { r: 1, g: 1, b: 1, a: 1 }
  const effects = [effect('radial-blur', { amount: 200, quality: 0 })]
  const layer = box(size, { at: { x: 20, y: 30 }, size: { x: 120, y: 3 }, color: white, effects })
  // Its blur needs room round the frame.
  const blurred = { adjustment: true, effects: [effect('gaussian-blur', { radius: 9 })] }
  const corner = box(size, { size: { x: 1, y: 1 }, color: white, ...blurred })
  const draw = (layers: Layer[]) => renderScene(scene(size.width, size.height, layers))
  expect(largestDifference(await draw([layer]), await draw([corner, layer]))).toBeLessThanOrEqual(1)
})
