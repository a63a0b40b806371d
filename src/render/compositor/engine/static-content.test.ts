import { expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import type { EffectInstance, Layer, LayerType } from '../../../document/records/layer-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { isStaticContent, isStaticWithOthers } from './static-content.ts'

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

it.each<[name: string, guide: Partial<Layer>, expected: boolean, isInSpace?: boolean]>([
  ['a still layer', {}, true],
  [
    'one that moves',
    { transform: { ...createLayer('shape', comp).transform, rotation: { value: 0, keyframes: [key] } } },
    false,
  ],
  ['one that may be carried', { parentId: 'other' }, false],
  ['one that ends meanwhile', { outPoint: 1.01 }, false],
  ['one that shows others', { effects: [effect('path-array', { pathLayer: staticProperty('copied') })] }, false],
  ['a still layer under a moving camera', {}, false, true],
])('copies that stand along %s', (_name, changes, expected, isInSpace = false) => {
  const effects = [effect('path-array', { pathLayer: staticProperty('guide') })]
  const copied: Layer = { ...createLayer('shape', comp), id: 'copied', threeD: isInSpace, effects }
  const guide: Layer = { ...createLayer('shape', comp), id: 'guide', ...changes }
  const camera = createLayer('camera', comp)
  camera.transform.rotation = { value: 0, keyframes: [key] }
  const scene = { ...comp, layers: [camera, copied, guide] }
  const job = { state: evaluateLayerRenderState(scene, copied, 1), drawn: scene, time: 1 }
  expect(isStaticWithOthers(job, 0.99, 1.02)).toBe(expected)
})
