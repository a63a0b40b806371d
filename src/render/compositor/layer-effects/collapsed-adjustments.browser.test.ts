import { expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { differentPixels } from '../../testing/pass-bench.ts'
import { box, nested, scene, textLayer, transformed } from '../../testing/scene-bench.ts'

const WALL = { width: 192, height: 64 }
const white = { r: 1, g: 1, b: 1, a: 1 }
const draw = createFrameTrials()

const ring = box(WALL, { at: { x: 110, y: 20 }, size: { x: 60, y: 24 }, color: white, id: 'ring', visible: false })

it.each([
  [effect('bulge', { center: { x: -60, y: 0 }, height: 2 }), 8],
  [effect('mirror', { center: { x: 20, y: 0 } }), 8],
  [effect('linear-wipe', { completion: 60 }), 8],
  // Copies of what is beyond the screen are only seen in the wall.
  [effect('path-array', { pathLayer: 'ring', copies: 3 }), 400],
])('an adjustment works in its own frame, also where that is collapsed into another: %o', async (adjusting, most) => {
  const adjustment = box(WALL, { size: { x: 192, y: 64 }, color: white, adjustment: true, effects: [adjusting] })
  const wall = scene(WALL.width, WALL.height, [adjustment, ring, textLayer(WALL, 'TRADE FAIR', 30)])
  const pictures = [false, true].map(async (continuousRaster) => {
    const place: Partial<Layer['transform']> = { position: staticProperty({ x: 20, y: 30 }) }
    const screen = scene(64, 64, [transformed(nested(WALL, wall, { continuousRaster }), place)])
    return draw({ comp: screen, time: 0, compositions: [screen, wall] })
  })
  const [apart, collapsed] = [await pictures[0]!, await pictures[1]!]
  expect(Math.max(...apart.data)).toBe(1)
  expect(differentPixels(apart, collapsed, 12)).toBeLessThan(most)
})
