/*
 * Checks how the numbered layer parameters of an effect are read, replaced and offered for choice.
 * Each test builds a bare instance with static string parameters and hands it to the slot
 * functions, while layerSlotIds gets a plain record of values, the evaluated form.
 */
import { expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../layers/layer-factory.ts'
import type { EffectInstance } from '../records/layer-types.ts'
import { eligibleSlotLayers, layerSlotIds, layerSlotValues, setLayerSlots } from './layer-slots.ts'

function emitter(params: Record<string, string>): EffectInstance {
  const slots = Object.entries(params).map(([id, value]) => [id, staticProperty(value)])
  return { id: 'fx', effectId: 'particle-emitter', enabled: true, params: Object.fromEntries(slots) }
}

it('reads slots by number and skips what only looks like one', () => {
  const values = {
    instanceLayer_2: 'a',
    instanceLayer: 'a',
    instanceLayer_10: 'b',
    instanceLayer_1: '',
    instanceLayer_01: 'x',
  }
  // Order goes by number, so 10 follows 2, and the leading zero of 01 disqualifies it. The free
  // slot 1 keeps its place as an empty string.
  expect(layerSlotValues(emitter(values))).toEqual(['a', '', 'a', 'b'])
  expect(layerSlotIds(values)).toEqual(['a', 'b'])
  expect(layerSlotValues(emitter({}))).toEqual([''])
})

it('replaces all slots, leaving one free when there are none', () => {
  const effect = emitter({ instanceLayer: 'a', instanceLayer_5: 'b', collisionLayer: 'c' })
  // Old slots go first, so the gap before number 5 closes up, and the collision slot has another
  // base and survives.
  setLayerSlots(effect, ['x', 'y'])
  expect(Object.keys(effect.params).toSorted()).toEqual(['collisionLayer', 'instanceLayer', 'instanceLayer_1'])
  setLayerSlots(effect, [])
  expect(layerSlotValues(effect)).toEqual([''])
})

it('offers layers that fit and are not taken by another slot', () => {
  const comp = createComposition()
  const [own, shape, text, image] = (['shape', 'shape', 'text', 'image'] as const).map((type) =>
    createLayer(type, comp),
  )
  const adjusting = { ...createLayer('shape', comp), adjustment: true }
  comp.layers = [own!, shape!, text!, image!, adjusting, createLayer('audio', comp)]
  const effect = emitter({ instanceLayer: image!.id, instanceLayer_1: shape!.id })
  // The shape in slot 1 stays on offer to that slot itself, while the image is held by slot 0.
  expect(eligibleSlotLayers(comp, own!, effect, 1)).toEqual([shape, text, adjusting])
  expect(eligibleSlotLayers(comp, own!, effect, 0, 'collisionLayer')).toEqual([shape, image])
})
