import { expect, it } from 'vitest'
import { propertyPathIndex } from '../evaluation/resolve-property.ts'
import { createComposition, createLayer } from '../layers/layer-factory.ts'
import { layerPropertyAt } from './layer-properties.ts'
import type { LayerType } from './layer-types.ts'

it('know every property that a new layer has', () => {
  const types: LayerType[] = [
    ...(['shape', 'connector', 'convexHull', 'solid', 'text'] as const),
    ...(['image', 'video', 'precomp', 'audio', 'camera'] as const),
  ]
  const paths = types.flatMap((type) => [...propertyPathIndex(createLayer(type, createComposition())).values()])
  expect(new Set(paths.filter((path) => !layerPropertyAt(path)))).toEqual(new Set())
  expect(paths).toContain('props.shape.cornerRadius')
})
