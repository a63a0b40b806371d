/*
 * Tests how outlines become colliders, from the cutting into convex parts up to the cached shape
 * of a whole layer. The first two tests call `decomposeRegion` directly; the others go through
 * `colliderOf`, and so through the cache. Expected areas and centres of mass are worked out by
 * hand from simple figures, above all from one L.
 */
import { expect, it } from 'vitest'
import { createLayer, createMaskEffect, staticProperty } from '../../document/layers/layer-factory.ts'
import { polygonArea } from '../../document/paths/polylines.ts'
import { fillRegions, regionArea, toRegionRing } from '../../document/paths/regions.ts'
import { circleRing, pointInRing } from '../../document/paths/rings.ts'
import type { Region, RegionRing } from '../../document/records/geometry-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { body, fieldNull, outline, ramp, scene, sized, withTransform } from '../testing/test-scenes.ts'
import { colliderShapeAt } from './collider-cache.ts'
import { type ConvexPart, decomposeRegion, MAX_COLLIDER_PARTS } from './convex-parts.ts'
import { turn } from './ring-nodes.ts'

/**
 * A bar of 40 × 120 and a foot of 80 × 40, so the area is 4800 + 3200 = 8000. The only inward
 * corner is at 40, 80.
 */
const L_SHAPE = outline([0, 0, 40, 0, 40, 80, 120, 80, 120, 120, 0, 120])
const areaOf = (parts: readonly ConvexPart[]) => parts.reduce((sum, part) => sum + polygonArea(part), 0)
const covers = (parts: readonly ConvexPart[], x: number, y: number) =>
  parts.some((part) => pointInRing({ x, y }, toRegionRing(part)))

function colliderOf(layer: Layer, others: Layer[] = [], time = 0) {
  const { comp, project } = scene([layer, ...others])
  return colliderShapeAt(comp, project, layer, time)
}

it('cuts any outline with holes into convex parts that add up to it', () => {
  // A fixed seed gives the same numbers in each run, so a failing outline can be reproduced.
  let seed = 1
  const random = () => (seed = (seed * 48271) % 2147483647) / 2147483647
  // Seven points as x, y pairs from 0 to 200, on multiples of `step`.
  const tangle = (step: number) => Array.from({ length: 14 }, () => Math.round((random() * 200) / step) * step)
  const grid = [30, 70].flatMap((x) => [30, 70].map((y) => circleRing({ x, y }, 10, 4)))
  const regions: Region[] = [[[circleRing({ x: 50, y: 50 }, 60, 24), ...grid]]]
  // On the coarse grid holes touch each other and the outline, and edges run in line.
  for (let i = 0; i < 80; i++) regions.push(fillRegions(outline(tangle(i % 2 ? 1 : 25), tangle(25)).path!.value))
  for (const region of regions) {
    const parts = decomposeRegion(region)
    expect(areaOf(parts)).toBeCloseTo(regionArea(region), 0)
    // `at` with negative indices wraps around to the end of the part, so the corners at its start
    // are tested too. A turn clearly below zero would be a dent.
    const turns = parts.flatMap((part) => part.map((point, i) => turn(part.at(i - 2)!, part.at(i - 1)!, point)))
    expect(Math.min(0, ...turns)).toBeGreaterThan(-1e-5)
  }
})

it('keeps the largest parts of an outline that has too many', () => {
  // Squares of radius 1 to 200, too far apart to touch, each convex already.
  const dots = Array.from({ length: 200 }, (_, i): RegionRing[] => [circleRing({ x: i * 500, y: 0 }, i + 1, 4)])
  const parts = decomposeRegion(dots)
  expect(parts).toHaveLength(MAX_COLLIDER_PARTS)
  // A square of radius r has the area 2r². Of the radii up to 200, the 160 largest end at 41, and
  // the smallest part kept comes last.
  expect(polygonArea(parts.at(-1)!)).toBeCloseTo(2 * 41 ** 2)
})

it.each([
  ['precise', 'shape', 2, 8000, [44, 76]],
  ['hull', 'hull', 1, 11200, [50.5, 69.5]],
  ['box', 'box', 1, 14400, [60, 60]],
] as const)('wraps an L as %s', (collider, source, count, area, [x, y]) => {
  // The hull adds the triangle of 80 × 80 / 2 = 3200 in the notch to the 8000 of the L; the box
  // has 120 × 120.
  const shape = colliderOf(body('L', [0, 0], { collider }, L_SHAPE))!
  expect([shape.source, shape.parts.length, shape.area]).toEqual([source, count, area])
  expect(shape.com).toEqual({ x: expect.closeTo(x, 1), y: expect.closeTo(y, 1) })
})

it('leaves the inside of a stroked ring free', () => {
  const { parts, source, area } = colliderOf(
    body(
      'ring',
      [0, 0],
      {},
      { kind: 'ellipse', fillPaint: { type: 'none' }, strokePaint: { type: 'solid' }, strokeWidth: staticProperty(10) },
    ),
  )!
  expect([source, covers(parts, 0, 0), covers(parts, 50, 0.3)]).toEqual(['stroke', false, true])
  expect(parts.every(({ length }) => length === 4)).toBe(true)
  expect(areaOf(parts) / area).toBeCloseTo(1, 1)
})

it('lets an image collide as its box, or as its mask', () => {
  const image = createLayer('image', scene([]).comp)
  const mask = createMaskEffect()
  mask.params['path'] = L_SHAPE.path!
  expect(colliderOf(image)).toMatchObject({ source: 'box', area: 10000 })
  // The L spans 120 both ways, more than a box of area 10000 can hold, so the full 8000 show that
  // the mask isn't cut to the box.
  expect(colliderOf({ ...image, effects: [mask] })).toMatchObject({ source: 'masks', area: 8000 })
})

it('takes the scale of parents, the anchor point and the time into account', () => {
  const parent = withTransform(fieldNull('parent', [0, 0]), { scale: ramp({ x: 200, y: -200 }, { x: 0, y: 0 }, 1) })
  const child = withTransform(body('L', [0, 0], {}, L_SHAPE), { anchor: staticProperty({ x: 4, y: 6 }) })
  const at = (time: number) => colliderOf({ ...child, parentId: 'parent' }, [parent], time)
  // Less the anchor, the centre 44, 76 is at 40, 70; scaled by 2 and -2 it gets to 80, -140, and
  // the area is four times 8000.
  expect(at(0)).toMatchObject({ area: 32000, com: { x: expect.closeTo(80), y: expect.closeTo(-140) } })
  expect(areaOf(at(0.5)!.parts)).toBeCloseTo(8000)
  expect(at(1)).toBeNull()
})

it('builds a collider again only when something that shapes it has changed', () => {
  const layer = body('box', [0, 0])
  const built = colliderOf(layer)
  // The spread keeps the same `props` object, by which the cache finds the shape. The other time
  // doesn't matter, as nothing in the outline is animated.
  expect(colliderOf({ ...layer, rigidBody: { bounciness: 90 } }, [], 2)).toBe(built)
  expect(colliderOf(withTransform(layer, { position: staticProperty({ x: 5, y: 5 }) }))).toBe(built)
  expect(colliderOf(withTransform(layer, { scale: staticProperty({ x: 50, y: 100 }) }))!.area).toBe(5000)
  expect(colliderOf({ ...layer, rigidBody: { collider: 'hull' } })!.source).toBe('hull')
  const growing = body('growing', [0, 0], {}, { size: ramp(sized(10).size!.value, sized(30).size!.value, 1) })
  // An animated size makes the time one of the cache's inputs: 10² at the start, 30² at the end.
  expect([0, 1].map((time) => colliderOf(growing, [], time)!.area)).toEqual([100, 900])
})
