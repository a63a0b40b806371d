import { expect, it } from 'vitest'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { effect } from '../../testing/layer-effects.ts'
import { passBench, type Picture } from '../../testing/pass-bench.ts'
import { box, drawFrame, nested, scene, transformed } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

installEffectCatalogue()

const size = { width: 64, height: 40 }
const engine = createEngineContext(passBench().gl)
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

const stripes = scene(
  60,
  36,
  Array.from({ length: 15 }, (_unused, i) =>
    box({ width: 60, height: 36 }, { at: { x: 4 * i, y: 0 }, size: { x: 2, y: 36 }, color: { ...WHITE, g: i / 15 } }),
  ),
)

/** Stripes with effects, and an ellipse for them that isn't shown itself. */
function drawStripes(effects: EffectInstance[], at: { layer: number; map: number }): Picture {
  const placed = (x: number) => ({ position: staticProperty({ x: 32 + x, y: 20 + 0.8 * x }) })
  const options = { shapeKind: 'ellipse', shapeSize: { x: 40, y: 26 }, defaultFill: WHITE } as const
  const map = transformed(createLayer('shape', scene(64, 40, []), options), placed(at.map))
  const layer = transformed(nested(size, stripes, { effects }), placed(at.layer))
  const ground = box(size, { size: { x: 64, y: 40 }, color: { r: 0, g: 0, b: 0, a: 1 } })
  const comp = scene(64, 40, [layer, ground, { ...map, id: 'map', visible: false, inPoint: 0, outPoint: 10 }])
  return drawFrame(engine, comp, { compositions: [comp, stripes] })
}

/** How much the largest change between neighbouring frames exceeds the usual one. */
function unevenness(frameAt: (way: number) => Picture): number {
  const frames = Array.from({ length: 14 }, (_unused, step) => frameAt(0.05 + step / 10).data)
  const changes = frames
    .slice(1)
    .map((data, i) => data.reduce((sum, value, at) => sum + Math.abs(value - frames[i]![at]!), 0))
    .toSorted((a, b) => a - b)
  return changes.at(-1)! / changes[6]!
}

const triangle: PropertyValue = {
  closed: true,
  vertices: [
    [-25, -10],
    [25, -14],
    [5, 14],
  ].map(([x, y]) => ({ p: { x: x!, y: y! }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })),
}

it.each([
  ['map', 'displacement-map', { mapLayer: 'map', maxDisp: { x: 2, y: 2 } }],
  ['map', 'displacement-map', { mapLayer: 'map', maxDisp: { x: 2, y: 2 }, buffer: 3 }],
  ['map', 'stencil', { stencilLayer: 'map', channel: 4 }],
  ['map', 'blur-map', { mapLayer: 'map', maxRadius: 5 }],
  ['layer', 'mask', { path: triangle }],
  ['layer', 'mask', { path: triangle, feather: 12 }],
  ['layer', 'scribble', {}],
] as const)('while its %s moves slowly, no frame jumps with %s %o', (moved, id, params) => {
  const effects = [effect(id, params)]
  expect(unevenness((way) => drawStripes(effects, { layer: 0, map: 0, [moved]: way }))).toBeLessThan(1.7)
})
