import { expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { createFrameTrials } from '../../testing/frame-trials.ts'
import { effect } from '../../testing/layer-effects.ts'
import { differentPixels, pixelAt } from '../../testing/pass-bench.ts'
import { box, nested, scene, textLayer, transformed } from '../../testing/scene-bench.ts'

const WALL = { width: 192, height: 64 }
const white = { r: 1, g: 1, b: 1, a: 1 }
const draw = createFrameTrials()

const ring = box(WALL, { at: { x: 110, y: 20 }, size: { x: 60, y: 24 }, color: white, id: 'ring', visible: false })
/** Part of a composition on a screen: as a picture of its own, and collapsed into the screen's. */
async function drawBothWays(wall: Composition, place: Partial<Layer['transform']>) {
  const pictures = [false, true].map(async (continuousRaster) => {
    const screen = scene(64, 64, [transformed(nested(WALL, wall, { continuousRaster }), place)])
    return draw({ comp: screen, time: 0, compositions: [screen, wall] })
  })
  return [await pictures[0]!, await pictures[1]!] as const
}

it.each([
  [effect('bulge', { center: { x: -60, y: 0 }, height: 2 }), 8],
  [effect('mirror', { center: { x: 20, y: 0 } }), 8],
  [effect('linear-wipe', { completion: 60 }), 8],
  // Copies of what is beyond the screen are only seen in the wall.
  [effect('path-array', { pathLayer: 'ring', copies: 3 }), 400],
])('an adjustment works in its own frame, also where that is collapsed into another: %o', async (adjusting, most) => {
  const adjustment = box(WALL, { size: { x: 192, y: 64 }, color: white, adjustment: true, effects: [adjusting] })
  const wall = scene(WALL.width, WALL.height, [adjustment, ring, textLayer(WALL, 'TRADE FAIR', 30)])
  const [apart, collapsed] = await drawBothWays(wall, { position: staticProperty({ x: 20, y: 30 }) })
  expect(Math.max(...apart.data)).toBe(1)
  expect(differentPixels(apart, collapsed, 12)).toBeLessThan(most)
})

const patch = { at: { x: 86, y: 24 }, size: { x: 20, y: 16 }, color: white }
const soft = { feather: 12, path: primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 14, y: 14 }) }
const cover = { size: { x: 192, y: 64 }, color: white, adjustment: true }

it.each([
  ['blur', [box(WALL, { ...patch, effects: [effect('gaussian-blur', {})] })]],
  ['camera blur', [box(WALL, { ...patch, effects: [effect('lens-blur', {})] })]],
  ['feather', [box(WALL, { ...patch, effects: [effect('mask', soft)] })]],
  ['adjustment', [box(WALL, { ...cover, effects: [effect('cc-cross-blur', {})] }), box(WALL, patch)]],
])('the %s in an enlarged composition is enlarged, also where that is collapsed', async (_, layers) => {
  const place = { position: staticProperty({ x: 32, y: 32 }), scale: staticProperty({ x: 200, y: 200 }) }
  const [apart, collapsed] = await drawBothWays(scene(WALL.width, WALL.height, layers), place)
  expect(Math.max(...apart.data)).toBeGreaterThan(0.1)
  expect(differentPixels(apart, collapsed, 32)).toBe(0)
})

it('a camera blur leaves its layer in sight, however far a zoom goes into the collapsed composition', async () => {
  const wall = scene(WALL.width, WALL.height, [box(WALL, { ...patch, effects: [effect('lens-blur', { radius: 30 })] })])
  const place = { position: staticProperty({ x: 32, y: 32 }), scale: staticProperty({ x: 10_000, y: 10_000 }) }
  const [, collapsed] = await drawBothWays(wall, place)
  expect(Math.max(...collapsed.data)).toBeGreaterThan(0.2)
})

it('a shadow grows along with its layer, however far a zoom goes into the collapsed composition', async () => {
  const shadow = effect('drop-shadow', { direction: 90, distance: 1, opacity: 100 })
  const dot = { at: { x: 95.5, y: 31.5 }, size: { x: 1, y: 1 }, color: white, effects: [shadow] }
  const place = { position: staticProperty({ x: 32, y: 32 }), scale: staticProperty({ x: 2000, y: 2000 }) }
  const [, collapsed] = await drawBothWays(scene(WALL.width, WALL.height, [box(WALL, dot)]), place)
  expect([32, 58, 63].map((x) => pixelAt(collapsed, x, 32))).toEqual([
    [1, 1, 1, 1],
    [0, 0, 0, 1],
    [0, 0, 0, 0],
  ])
})
