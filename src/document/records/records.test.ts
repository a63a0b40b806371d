import { describe, expect, it } from 'vitest'
import { arrayToVector, matchVectorDimension, subtractVectors } from '../geometry/vectors.ts'
import { createComposition, createLayer } from '../layers/layer-factory.ts'
import { discretePropertyAt, heldValueAt, setDiscreteProperty } from './discrete-properties.ts'
import { isVariableAxisParamId, variableAxisLabel, variableAxisParamId, variableAxisTags } from './font-axis-params.ts'
import type { Layer } from './layer-types.ts'
import { sameTrackerParent, trackerIdFromPath, trackerParentOf } from './property-paths.ts'
import type { Modifier } from './property-types.ts'
import { applySoloSwitches, canSolo, isSoloMuted } from './solo-and-lock.ts'
import { valueTypeOf } from './value-kinds.ts'
import { moveFramedropLast } from './value-predicates.ts'

const comp = createComposition()

it('tells the kinds of values apart', () => {
  const values = [[], { x: 1, y: 2, r: 0 }, { r: 0, g: 0, b: 0, x: 1, y: 2 }, { x: 1, y: 2, z: '1' }, null]
  expect(values.map(valueTypeOf)).toEqual(['gradient', 'unsupported', 'color', 'vec2', 'unsupported'])
})

it('gives vectors a depth only when they need one', () => {
  expect(subtractVectors({ x: 1, y: 2, z: 3 }, { x: 1, y: 1 })).toEqual({ x: 0, y: 1, z: 3 })
  expect(arrayToVector([7], { x: 0, y: 0, z: 0 })).toEqual({ x: 7, y: 7, z: 7 })
  expect(arrayToVector([1, 2], { x: 0, y: 0, z: 9 })).toEqual({ x: 1, y: 2, z: 9 })
  expect(matchVectorDimension({ x: 1, y: 2, z: 3 }, { x: 0, y: 0 })).toEqual({ x: 1, y: 2 })
})

describe('settings that step from key to key', () => {
  it('are stored as properties once they are keyed, and leave the joins as they were', () => {
    const layer = createLayer('shape', comp)
    const cap = 'props.shape.strokeCap'
    discretePropertyAt(layer, cap)!.value = 'butt'
    expect(discretePropertyAt(layer, cap)).toEqual({ value: 'round', keyframes: [], holdOnly: true })
    const stored = setDiscreteProperty(layer, cap)!
    stored.keyframes.push({ id: 'k', time: 1, value: 'butt', easing: 'hold' })
    expect(discretePropertyAt(layer, cap)).toBe(stored)
    expect(discretePropertyAt(layer, 'props.shape.strokeJoin')!.value).toBe('round')
    expect([0, 1, 2].map((t) => heldValueAt(stored, t))).toEqual(['butt', 'butt', 'butt'])
    expect(discretePropertyAt(layer, 'props.shape.closed')).toBeUndefined()
  })
})

describe('solo', () => {
  it('switches a layer on, and back afterwards unless the user changed it meanwhile', () => {
    const layer: Layer = { ...createLayer('video', comp), visible: false, audio: false, solo: true }
    applySoloSwitches(layer)
    expect(layer).toMatchObject({ visible: true, audio: true, preSolo: { visible: false, audio: false } })
    layer.visible = false
    layer.solo = false
    applySoloSwitches(layer)
    expect(layer).toMatchObject({ visible: false, audio: false })
    expect(layer.preSolo).toBeUndefined()
  })

  it('mutes the others of its composition, and needs something to show or play', () => {
    const [solo, other] = [{ ...createLayer('solid', comp), solo: true }, createLayer('solid', comp)]
    expect([isSoloMuted(other, [solo, other]), isSoloMuted(other, [solo]), isSoloMuted(solo, [solo])]).toEqual([
      true,
      false,
      false,
    ])
    const hidden = (type: 'image' | 'video') => ({ ...createLayer(type, comp, { assetId: 'a' }), visible: false })
    const asset = { id: 'a', name: '', type: 'video' as const }
    expect([canSolo(hidden('image'), []), canSolo(hidden('video'), [asset])]).toEqual([false, true])
    expect(canSolo(hidden('video'), [{ ...asset, hasAudio: false }])).toBe(false)
  })
})

it('names the axes of variable fonts', () => {
  const id = variableAxisParamId('Roboto Flex', 'wght')
  expect(id).toBe('axis_robotoflex_wght')
  expect([isVariableAxisParamId('axis__wght'), isVariableAxisParamId('axis_a_wgh')]).toEqual([true, false])
  expect(variableAxisTags({ [id]: 0, axis_roboto_wdth: 0 }, 'Roboto Flex')).toEqual(['wght'])
  expect(variableAxisLabel(id, ['Roboto', 'Roboto Flex'])).toBe('Roboto Flex wght')
  expect(variableAxisLabel(id, [], () => 'Weight')).toBe('robotoflex Weight')
})

it('reads what a layer follows', () => {
  const layer = { ...createLayer('solid', comp), parentId: 'v', parentTrackerId: 'a', parentTrackerId2: 'a' }
  const followed = trackerParentOf({ ...layer, parentTrackerMode: 'position-rotation' })
  expect(followed).toEqual({ trackerId: 'a', mode: 'position', secondaryTrackerId: null })
  expect(sameTrackerParent(followed, { trackerId: 'a', secondaryTrackerId: 'b' })).toBe(true)
  const paths = ['tracking.a.point', 'tracking.__layer.point', 'tracking..point', 'tracking.a.b.point']
  expect(paths.map(trackerIdFromPath)).toEqual(['a', null, null, null])
})

it('keeps a frame drop behind all other modifiers', () => {
  const modifiers = ['framedrop', 'wiggle', 'loop'].map((type) => ({ id: type, type }) as Modifier)
  moveFramedropLast(modifiers)
  expect(modifiers.map(({ type }) => type)).toEqual(['wiggle', 'loop', 'framedrop'])
})
