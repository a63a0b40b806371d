/*
 * Checks which region a layer offers for collisions and for snapping, against areas that can be
 * worked out by hand. `square` builds the shape layers and `of` reduces a result to its source
 * name and rounded area, so that one table can hold both modes side by side.
 */
import { expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import { cornerVertex } from '../../document/paths/path-model.ts'
import { regionArea, regionBounds } from '../../document/paths/regions.ts'
import type { Layer, ShapeProps } from '../../document/records/layer-types.ts'
import { colliderSourceRegion, layerSnapRegion } from './collider-source.ts'

const comp = createComposition({ width: 400, height: 400, duration: 10 })
const project = { id: 'p', name: '', compositions: [], assets: [], activeCompId: '' }

function square(props: Partial<ShapeProps>, members: Partial<Layer> = {}): Layer {
  const layer = createLayer('shape', comp, { shapeSize: { x: 100, y: 100 }, defaultStrokeWidth: 10 })
  // Miter joins keep the corners square: a stroke of 10 centred on a side of 100 reaches 5 pixels
  // out at both ends, so the outline is 110 by 110.
  if (layer.props.type === 'shape') Object.assign(layer.props.shape, { strokeJoin: 'miter', ...props })
  return { ...layer, ...members }
}
const none = { type: 'none' } as const
/**
 * The length is √(120² + 160²) = 200 and butt caps add nothing to it, so a stroke of 10 covers
 * 2000 square pixels.
 */
const line = {
  kind: 'path',
  strokeCap: 'butt',
  path: staticProperty({ closed: false, vertices: [cornerVertex(0, 0), cornerVertex(120, 160)] }),
} as const
/**
 * A null source passes through as null, which the table expects where there is nothing to touch.
 */
const of = (layer: Layer, mode: 'collision' | 'snapping') => {
  const source = colliderSourceRegion(comp, project, layer, 0, mode)
  return source && [source.source, Math.round(regionArea(source.region))]
}

it.each([
  ['filled with a stroke', square({}), ['shape', 110 * 110], ['shape', 110 * 110]],
  ['only a stroke', square({ fillPaint: none }), ['stroke', 110 * 110 - 90 * 90], ['stroke', 110 * 110 - 90 * 90]],
  ['neither', square({ fillPaint: none, strokePaint: none }), ['path-fallback', 100 * 100], null],
  ['a straight line', square(line), ['stroke', 200 * 10], ['stroke', 200 * 10]],
  ['a line without a stroke', square({ ...line, strokePaint: none }), null, null],
  ['a solid', createLayer('solid', comp), ['box', 400 * 400], null],
])('%s: what collides, and what is snapped to', (_name, layer, collides, snaps) => {
  expect([of(layer, 'collision'), of(layer, 'snapping')]).toEqual([collides, snaps])
})

it('offers nothing to snap to of layers that are not seen', () => {
  const opacity = staticProperty(0)
  const layer = square({})
  // Each entry breaks one condition at time 0: switched off, not yet started, fully transparent.
  const hidden = [{ visible: false }, { inPoint: 1 }, { transform: { ...layer.transform, opacity } }]
  // The unchanged layer must snap, or the empty results below would prove nothing. Its bounds are
  // half the side plus half the stroke: 50 + 5 = 55.
  expect(regionBounds(layerSnapRegion(comp, project, layer, 0))).toEqual({
    min: { x: -55, y: -55 },
    max: { x: 55, y: 55 },
  })
  expect(hidden.map((members) => layerSnapRegion(comp, project, { ...layer, ...members }, 0))).toEqual([[], [], []])
})
