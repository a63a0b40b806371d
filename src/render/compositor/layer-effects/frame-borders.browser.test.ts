import { expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { effect } from '../../testing/layer-effects.ts'
import { largestDifference, passBench, type Picture } from '../../testing/pass-bench.ts'
import { box, drawFrame, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

const SIZE = { width: 160, height: 90 }
const ROOM = { left: 160, top: 160, right: 160, bottom: 160 }
const white = { r: 1, g: 1, b: 1, a: 1 }

installEffectCatalogue()
const engine = createEngineContext(passBench().gl)
/** Draws everything in a larger buffer, in which the frame's border is a place like any other. */
const roomy = createEngineContext(passBench().gl)
roomy.parts.padding.overscan = () => ROOM

function premultiplied({ width, height, data }: Picture): Picture {
  return { width, height, data: data.map((value, i) => (i % 4 === 3 ? value : value * data[i | 3]!)) }
}

it.each<[string, number, number, EvaluatedParams]>([
  ['drop-shadow', 10, 30, { distance: 30, softness: 40 }],
  ['drop-shadow', 40, 4, { distance: 15, softness: 30 }],
  ['inner-shadow', 4, 4, { distance: 15, softness: 30 }],
  ['fill', -300, 30, { invert: 1, color: white }],
])('the border of the frame changes nothing of %s at %i, %i', (id, x, y, params) => {
  const effects = [effect(id, { opacity: 100, direction: 135, ...params })]
  const comp = scene(SIZE.width, SIZE.height, [
    box(SIZE, { at: { x, y }, size: { x: 64, y: 14 }, color: white, effects }),
  ])
  const image = premultiplied(drawFrame(engine, comp))
  expect(Math.max(...image.data)).toBeGreaterThan(0)
  expect(largestDifference(image, premultiplied(drawFrame(roomy, comp)))).toBeLessThanOrEqual(2)
})
