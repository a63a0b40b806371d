import { expect, it } from 'vitest'
import { propertyPathIndex, resolvePropertyPath } from '../evaluation/resolve-property.ts'
import { createComposition, createLayer } from '../layers/layer-factory.ts'
import { LAYER_PROPERTIES, layerPropertyAt } from './layer-properties.ts'
import type { LayerType } from './layer-types.ts'

const types: LayerType[] = [
  ...(['shape', 'connector', 'convexHull', 'solid', 'text'] as const),
  ...(['image', 'video', 'precomp', 'audio', 'camera'] as const),
]
const layers = types.map((type) => createLayer(type, createComposition(), { shapeKind: 'path' }))

it('know every property that a new layer has', () => {
  const paths = layers.flatMap((layer) => [...propertyPathIndex(layer).values()])
  expect(new Set(paths.filter((path) => !layerPropertyAt(path)))).toEqual(new Set())
  expect(paths).toContain('props.shape.cornerRadius')
})

it('are in new layers, from which older files get them, but for those that come with a switch', () => {
  const isNew = (path: string) =>
    layers.some((layer) => resolvePropertyPath(layer, path.replace('props.media.', `props.${layer.type}.`)))
  expect(LAYER_PROPERTIES.flatMap(({ path }) => (isNew(path) ? [] : path))).toEqual([
    'props.text.boxSize',
    'props.camera.lensShift',
    'props.media.timeRemap',
    'props.video.tracking.stabilize.strength',
  ])
})
