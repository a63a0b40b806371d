import { describe, expect, it } from 'vitest'
import { cornerVertex } from '../paths/path-model.ts'
import { primitiveShapePath } from '../paths/primitive-shapes.ts'
import { rectRegion, regionArea, regionContains } from '../paths/regions.ts'
import type { Layer } from '../records/layer-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { createComposition, createLayer, createMaskEffect, staticProperty } from './layer-factory.ts'
import { clipRegionByMasks, collectMaskRegions, isMaskedAway, layerMaskRegion } from './mask-regions.ts'

const area = rectRegion({ x: 0, y: 0 }, { x: 200, y: 100 })
const square = (x: number) => primitiveShapePath('rectangle', { x: x + 50, y: 50 }, { x: 100, y: 100 })

const comp = createComposition()

function masked(...masks: Record<string, PropertyValue>[]): Layer {
  const effects = masks.map((params) => {
    const effect = createMaskEffect()
    for (const [id, value] of Object.entries(params)) effect.params[id] = staticProperty(value)
    return effect
  })
  return { ...createLayer('image', comp), effects }
}

const shown = (...masks: Record<string, PropertyValue>[]) => {
  const found = collectMaskRegions(comp, masked(...masks), 0, area)
  return found && Math.round(regionArea(found.region))
}

describe('masks as regions', () => {
  const left = square(0)
  const middle = square(50)

  it.each([
    ['add', [{ path: left }], 10000],
    ['unite', [{ path: left }, { path: middle }], 15000],
    ['subtract from the area', [{ path: left, mode: 1 }], 10000],
    ['subtract from masks before', [{ path: left }, { path: middle, mode: 1 }], 5000],
    ['invert', [{ path: middle, inverted: 1 }], 10000],
    [
      'leave out those without effect',
      [{ path: left }, { path: middle, mode: 2 }, { path: middle, opacity: 0 }],
      10000,
    ],
  ] as const)('%s', (_, masks, wanted) => {
    expect(shown(...masks)).toBe(wanted)
    const layer = masked(...masks)
    const { region } = collectMaskRegions(comp, layer, 0, area)!
    for (const x of [25, 75, 125, 175]) {
      expect(isMaskedAway(comp, layer, 0, { x, y: 50 })).toBe(!regionContains(region, { x, y: 50 }))
    }
  })

  it('are none when no mask counts', () => {
    const dot = { closed: true, vertices: [cornerVertex(0, 0)] }
    for (const layer of [masked(), masked({ path: dot }), masked({ path: left, mode: 2 })]) {
      expect(isMaskedAway(comp, layer, 0, { x: 150, y: 50 })).toBe(false)
      expect(collectMaskRegions(comp, layer, 0, area)).toBeNull()
      expect(clipRegionByMasks(comp, layer, 0, area)).toBe(area)
      expect(layerMaskRegion(comp, layer, 0, area)).toEqual([])
    }
    const clear = masked({ path: left, opacity: 0 })
    expect(regionArea(clipRegionByMasks(comp, clear, 0, area))).toBeCloseTo(10000, 3)
    expect(layerMaskRegion(comp, clear, 0, area)).toEqual([])
  })

  it('grow with round corners and shrink with sharp ones, when asked to', () => {
    const sizeAt = (expansion: number, include: boolean) => {
      const found = collectMaskRegions(comp, masked({ path: left, expansion }), 0, area, include)
      return regionArea(found!.region)
    }
    expect(sizeAt(10, true)).toBeCloseTo(14400 - (4 - Math.PI) * 100, -1)
    expect(sizeAt(-10, true)).toBeCloseTo(6400, 1)
    expect(sizeAt(10, false)).toBeCloseTo(10000, 3)
  })

  it('stay whole inside when they are shrunk, also where their outline crosses itself', () => {
    const tips = Array.from({ length: 5 }, (_unused, k) => (k * 4 * Math.PI) / 5)
    const vertices = tips.map((angle) => cornerVertex(100 + 50 * Math.sin(angle), 50 - 50 * Math.cos(angle)))
    const { region } = collectMaskRegions(
      comp,
      masked({ path: { closed: true, vertices }, expansion: -4 }),
      0,
      area,
      true,
    )!
    expect(region).toHaveLength(1)
    expect(regionContains(region, { x: 100, y: 50 - 50 * Math.cos(0.4 * Math.PI) })).toBe(true)
  })
})
