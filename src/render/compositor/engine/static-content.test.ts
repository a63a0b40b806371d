import { expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import type { EffectInstance, Layer, LayerType } from '../../../document/records/layer-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { isStaticContent } from './static-content.ts'

installEffectCatalogue()
const comp = createComposition()
const key = { id: 'key', time: 0, value: 5, easing: 'linear' as const }
const effect = (effectId: string, params = {}): EffectInstance => ({ id: effectId, effectId, enabled: true, params })

const isStill = (type: LayerType, changes: Partial<Layer> = {}) =>
  isStaticContent(evaluateLayerRenderState(comp, { ...createLayer(type, comp), ...changes }, 0))

it('tells content that stays the same from content that may change, wherever the layer moves', () => {
  const rotation = { value: 0, keyframes: [key] }
  const moving = { transform: { ...createLayer('shape', comp).transform, rotation } }
  expect([isStill('shape'), isStill('shape', moving), isStill('video'), isStill('connector')]).toEqual([
    true,
    true,
    true,
    false,
  ])
  const shape = createLayer('shape', comp)
  if (shape.props.type === 'shape') shape.props.shape.strokeWidth = { value: 1, keyframes: [key] }
  expect(isStill('shape', { props: shape.props })).toBe(false)
})

it.each([
  ['a still effect', effect('gaussian-blur', { radius: staticProperty(4) }), true],
  ['an animated one', effect('gaussian-blur', { radius: { value: 4, keyframes: [key] } }), false],
  [
    'an animated one that is off',
    { ...effect('gaussian-blur', { radius: { value: 4, keyframes: [key] } }), enabled: false },
    true,
  ],
  ['particles', effect('particle-emitter'), false],
  ['echoes', effect('ghosts'), false],
  ['corners that follow trackers', { ...effect('corner-pin'), cornerPinMode: 'tracker' as const }, false],
  ['another layer in a later slot', effect('sand', { instanceLayer_1: staticProperty('other') }), false],
])('with %s', (_name, instance, expected) => {
  expect(isStill('shape', { effects: [instance] })).toBe(expected)
})
