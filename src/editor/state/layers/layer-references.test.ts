import { expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Modifier } from '../../../document/records/property-types.ts'
import { forgetRemovedLayers, mapIdsBy, mapLayerReferences } from './layer-references.ts'

const comp = createComposition()
const one = staticProperty(1)

/** A text on the path of layer `other`, matted by it, with links to it from a property, an effect and a formula. */
function layerNamingOthers(): Layer {
  const layer = createLayer('text', comp)
  const links = (source: string): Modifier[] => [
    {
      id: 'm1',
      type: 'parent',
      source: { layerId: source, path: 'effects.fx1.amount' },
      multiplier: one,
      multiplierY: one,
      shift: one,
      shiftY: one,
    },
    { id: 'm2', type: 'formula', expression: 'thisLayer.prop("effects.fx1.amount") + 1' },
  ]
  layer.parentId = layer.matteLayerId = 'other'
  layer.transform.opacity.modifiers = links('other')
  layer.effects = [
    {
      id: 'fx1',
      effectId: 'text-on-path',
      enabled: true,
      params: {
        path: { value: 'other', keyframes: [{ id: 'k', time: 0, value: 'other', easing: 'hold' }] },
        mask: staticProperty('fx2'),
        caption: staticProperty('others'),
        amount: { ...one, modifiers: links('b') },
      },
      cornerPinTracking: { layerId: 'other', corners: {} },
    },
  ]
  return layer
}

it('gives every reference of a layer its new id and leaves the others', () => {
  const layer = layerNamingOthers()
  mapLayerReferences(
    layer,
    mapIdsBy(
      new Map([
        ['other', 'OTHER'],
        ['fx1', 'FX1'],
        ['fx2', 'FX2'],
      ]),
    ),
  )
  const expected = JSON.stringify(layerNamingOthers())
    .replaceAll('"other"', '"OTHER"')
    .replaceAll('effects.fx1', 'effects.FX1')
    .replaceAll('"fx2"', '"FX2"')
  expect({ ...layer, id: '' }).toEqual({ ...(JSON.parse(expected) as Layer), id: '' })
})

it('clears what names a removed layer and shows a matte that nobody uses any more', () => {
  const matte = { ...createLayer('solid', comp), visible: false }
  const user = { ...createLayer('solid', comp), id: 'other', matteLayerId: matte.id }
  const hull = createLayer('convexHull', comp)
  if (hull.props.type === 'convexHull') hull.props.shape.layerIds = ['other', matte.id]
  const text = layerNamingOthers()
  const rest = { ...comp, layers: [hull, text, matte] }
  forgetRemovedLayers(rest, [user])
  expect(matte.visible).toBe(true)
  expect(hull.props).toMatchObject({ shape: { layerIds: [matte.id] } })
  expect(text).toMatchObject({
    matteLayerId: null,
    transform: { opacity: { modifiers: [{ source: null }, {}] } },
    effects: [{ params: { path: { value: '', keyframes: [{ value: '' }] } }, cornerPinTracking: { layerId: null } }],
  })
})

it('joins the heir of two layers once', () => {
  const connector = createLayer('connector', comp)
  const joined = () => (connector.props.type === 'connector' ? connector.props.shape.layerIds : [])
  joined()!.push('a', 'b', 'c', '')
  const heirs = new Map(['a', 'b'].map((id) => [id, 'heir']))
  mapLayerReferences(connector, mapIdsBy(heirs))
  expect(joined()).toEqual(['heir', 'c', ''])
})
