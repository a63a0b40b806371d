/*
 * Checks that the first vertex of a closed contour keeps its place when effects or offsets rebuild
 * the outline. The rectangle cases run path effects on a shape outline and look at the start or
 * the area that results. The offset cases grow or shrink a dented contour and compare each start
 * with the one before.
 */
import { describe, expect, it } from 'vitest'
import { shapeOutline } from '../layers/shape-outlines.ts'
import type { EvaluatedParams } from '../records/evaluated-types.ts'
import type { PathValue } from '../records/value-types.ts'
import { offsetPath } from './offset-path.ts'
import { applyPathEffect } from './path-effects.ts'
import { primitiveShapePath } from './primitive-shapes.ts'
import { fillRegions, regionArea } from './regions.ts'
import { smoothVertices } from './swiggle.ts'

const size = { x: 200, y: 120 }
const rectangle = (cornerRadius: number) => shapeOutline({ kind: 'rectangle', size, cornerRadius })!
const areaOf = (path: PathValue) => regionArea(fillRegions(path))

describe('a rectangle', () => {
  it.each<[string, EvaluatedParams]>([
    ['inflate', { amount: 0 }],
    ['inflate', { amount: 30 }],
    ['round-corners', { radius: 58 }],
    ['offset-path', { amount: 15 }],
    ['offset-path', { amount: -25 }],
    ['wave-path', { amount: 2 }],
  ])('starts in the middle of its top edge after %s %j', (effectId, params) => {
    for (const cornerRadius of [0, 20, 500]) {
      const { x, y } = applyPathEffect(rectangle(cornerRadius), effectId, params).vertices[0]!.p
      // The y bound tells the top edge from the bottom one, whose middle has the same x. The
      // precision of 1 lets x differ by less than 0.05.
      expect([x, y < -30]).toEqual([expect.closeTo(0, 1), true])
    }
  })

  it.each<[string, EvaluatedParams]>([
    ['inflate', { amount: 40 }],
    ['round-corners', { radius: 58 }],
  ])('has four edges for %s', (effectId, params) => {
    const corners = primitiveShapePath('rectangle', { x: 0, y: 0 }, size)
    const ratio =
      areaOf(applyPathEffect(rectangle(0), effectId, params)) / areaOf(applyPathEffect(corners, effectId, params))
    // A precision of 2.5 allows a difference of about 0.0016.
    expect(ratio).toBeCloseTo(1, 2.5)
  })
})

describe('a growing offset', () => {
  const points = [
    [-100, 0],
    [-60, -55],
    [0, -15],
    [60, -55],
    [100, 0],
    [0, 60],
  ] as const
  const bean: PathValue = {
    closed: true,
    vertices: smoothVertices(
      points.map(([x, y]) => ({ x, y })),
      true,
    ),
  }
  const withIsland = { ...bean, subpaths: [primitiveShapePath('ellipse', { x: 170, y: 0 }, { x: 60, y: 60 })] }

  it.each([
    ['outwards', bean, 4],
    ['inwards', bean, -2],
    ['into another contour', withIsland, 4],
  ])('keeps its start when it tangles %s', (_name, path, step) => {
    let before = path.vertices[0]!.p
    for (let count = 1; count <= 14; count++) {
      // Offsets the untouched path each time, not the last result: a step of 4 gives 4, 8 and on
      // to 56, and each start must lie less than 12 from the previous one.
      const start = offsetPath(path, count * step).vertices[0]!.p
      expect(Math.hypot(start.x - before.x, start.y - before.y)).toBeLessThan(3 * Math.abs(step))
      before = start
    }
  })
})
