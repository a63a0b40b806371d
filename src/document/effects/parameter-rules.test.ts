/*
 * Checks the rules for effect parameters and the option menus of stepping properties against one
 * made-up effect definition. The definition is registered once when the module loads, and
 * layerWith puts an instance of it on a layer as fx1, so paths such as effects.fx1.scale resolve
 * through the same lookup that real effects use. Most checks run as tables of path or value
 * against the expected answer.
 */
import { describe, expect, it } from 'vitest'
import { createComposition, createLayer, emptyPath, staticProperty } from '../layers/layer-factory.ts'
import type { EffectInstance, Layer, LayerType } from '../records/layer-types.ts'
import type { Modifier } from '../records/property-types.ts'
import { HOLD_MODIFIER_KINDS, MODIFIER_KINDS, valueTypeOf } from '../records/value-kinds.ts'
import {
  canonicalEnumValue,
  type DiscreteOptions,
  discretePropertyOptions,
  enumDescriptorForPath,
  enumValueIndex,
  enumValueLabel,
} from './discrete-options.ts'
import { defaultEffectParams, getEffectDefinition } from './effect-definitions.ts'
import { registerEffectDefinitions } from './effect-registry.ts'
import type { EffectDefinition, EffectParamDefinition } from './effect-types.ts'
import { allowedModifierKinds, canKeyframePath, effectiveParamMin, isParamVisible } from './parameter-rules.ts'

const SOURCE: EffectParamDefinition = {
  id: 'source',
  name: 'Source',
  type: 'enum',
  options: ['Noise', 'Layer', 'Both'],
  default: 0,
}
/**
 * The lower bound is 0 until source is 1 (Layer); then signedIf mirrors the maximum and the bound
 * becomes -50.
 */
const SCALE: EffectParamDefinition = {
  id: 'scale',
  name: 'Scale',
  type: 'number',
  min: 0,
  max: 50,
  default: 10,
  signedIf: { param: 'source', equals: 1 },
}
const DEFINITION: EffectDefinition = {
  id: 'rules-fixture',
  name: 'Fixture',
  category: 'Misc',
  passes: [],
  params: [
    SOURCE,
    SCALE,
    { id: 'shape', name: 'Shape', type: 'curve', default: emptyPath() },
    { id: 'tint', name: 'Tint', type: 'color', default: { r: 0, g: 0, b: 0, a: 1 } },
    { id: 'map', name: 'Map', type: 'layer', default: '' },
    { id: 'quality', name: 'Quality', type: 'enum', options: ['Low', 'High'], default: 1, static: true },
    {
      id: 'transfer',
      name: 'Transfer Mode',
      type: 'enum',
      options: ['Blend', 'Add', 'Screen', 'Lighten'],
      default: 0,
    },
    { id: 'tone', name: 'Blend Mode', type: 'enum', options: ['Screen', 'Own Way', 'Normal'], default: 0 },
    { id: 'samples', name: 'Samples', type: 'enum', options: ['Few', 'Many'], optionValues: [2, 64], default: 2 },
    { id: 'on', name: 'On', type: 'checkbox', default: 1 },
  ],
}
// The tests find this definition by its effectId, so it has to be registered before the first of
// them runs.
registerEffectDefinitions([DEFINITION])

/**
 * The parameters come from DEFINITION even when another effectId is passed, so that only the
 * lookup of the definition changes.
 */
function layerWith(type: LayerType, effectId = DEFINITION.id): Layer {
  const layer = createLayer(type, createComposition())
  layer.effects = [{ id: 'fx1', effectId, enabled: true, params: defaultEffectParams(DEFINITION) }]
  return layer
}

function instanceWith(source: EffectInstance['params'][string]): Pick<EffectInstance, 'params'> {
  return { params: { source } }
}

describe('parameters of an effect', () => {
  it('start as copies of the defaults, held for options and switches', () => {
    const params = defaultEffectParams(DEFINITION)
    expect(Object.keys(params)).toEqual(DEFINITION.params.map(({ id }) => id))
    expect(params['on']).toEqual({ value: 1, keyframes: [], holdOnly: true })
    expect(params['scale']).toEqual({ value: 10, keyframes: [] })
    // A path is an object: if instances shared the default itself, editing one would change the
    // definition and every later instance.
    expect(params['shape']?.value).not.toBe(DEFINITION.params[2]?.default)
  })

  it('show and widen by the held, rounded value of another', () => {
    const conditional = { ...SCALE, showIf: { param: 'source', equals: 1 } }
    // The easing is linear on purpose: a blended value at 1.9 would be 0.95 and round to 1,
    // whereas a held one is still 0 until the second key at time 2.
    const keyed = {
      value: 0,
      keyframes: [
        { id: 'a', time: 0, value: 0, easing: 'linear' as const },
        { id: 'b', time: 2, value: 1, easing: 'linear' as const },
      ],
    }
    // Each row gives the controlling property, the time to read it at and whether the condition
    // holds. 0.6 rounds to 1 and meets it, 0.4 rounds to 0 and doesn't. The damaged text is no
    // number, so the default of source, 0, decides.
    const cases: [EffectInstance['params'][string], number | undefined, boolean][] = [
      [staticProperty(0.6), undefined, true],
      [staticProperty(0.4), undefined, false],
      [keyed, 1.9, false],
      [keyed, 2, true],
      [staticProperty('damaged'), undefined, false],
    ]
    for (const [source, time, holds] of cases) {
      expect(isParamVisible(conditional, instanceWith(source), DEFINITION.params, time)).toBe(holds)
      // The same condition drives both rules, so one table serves for visibility and for the
      // bound: -50 where it holds, otherwise 0.
      expect(effectiveParamMin(SCALE, instanceWith(source), DEFINITION.params, time)).toBe(holds ? -50 : 0)
    }
    const unlisted = { ...SCALE, showIf: { param: 'source', notIn: [0, 2] } }
    expect(isParamVisible(unlisted, instanceWith(staticProperty(2)), DEFINITION.params)).toBe(false)
    expect(isParamVisible(unlisted, instanceWith(staticProperty(1)), DEFINITION.params)).toBe(true)
  })

  it('take keyframes and modifiers by their type', () => {
    const layer = layerWith('solid')
    // Columns are the path, whether it takes keyframes, and its modifiers. An empty list means
    // that none are accepted, while undefined leaves the answer to the kind of the value. meshData
    // is refused keyframes by its name alone, since neither the fixture nor the missing instance
    // "gone" has a definition for it; other unknown parameters, such as effects.gone.scale, stay
    // open to keyframes.
    const cases: [string, boolean, readonly string[] | undefined][] = [
      ['effects.fx1.scale', true, MODIFIER_KINDS],
      ['effects.fx1.source', true, HOLD_MODIFIER_KINDS],
      ['effects.fx1.tint', true, ['parent', 'formula', 'framedrop']],
      ['effects.fx1.quality', false, []],
      ['effects.fx1.map', false, []],
      ['effects.fx1.meshData', false, undefined],
      ['effects.gone.meshData', false, undefined],
      ['effects.gone.scale', true, undefined],
      ['transform.position', true, undefined],
      ['blendMode', true, HOLD_MODIFIER_KINDS],
    ]
    for (const [path, keyframes, kinds] of cases) {
      // The path is part of both sides so that a failing row names itself.
      expect([path, canKeyframePath(layer, path)]).toEqual([path, keyframes])
      expect([path, allowedModifierKinds(layer, path)]).toEqual([path, kinds])
    }
    // Pins are not listed among the parameters of a definition, so the rule goes by the puppet
    // effect and the pin_ prefix.
    expect(allowedModifierKinds(layerWith('solid', 'puppet'), 'effects.fx1.pin_3')).toBe(MODIFIER_KINDS)
  })

  it('refuses keyframes only for the multipliers of a time modifier', () => {
    const layer = layerWith('solid')
    const [one] = [staticProperty(1)]
    const modifiers: Modifier[] = [
      { id: 'm1', type: 'time', multiplier: one, multiplierY: one },
      { id: 'm2', type: 'wiggle', frequency: one, amplitude: one, phase: one },
    ]
    layer.transform.rotation.modifiers = modifiers
    // The modifier is found by id on the rotation property, and then its type decides together
    // with the field: m1 is a time modifier and multiplierY one of its multipliers, while
    // amplitude of the wiggle m2 is free.
    expect(canKeyframePath(layer, 'transform.rotation.mod.m1.multiplierY')).toBe(false)
    expect(canKeyframePath(layer, 'transform.rotation.mod.m2.amplitude')).toBe(true)
  })
})

describe('menus of stepping properties', () => {
  // Gives the labels that open a new group, which pins down where the menu is divided without
  // listing all its options.
  const separators = (menu: DiscreteOptions | undefined) =>
    menu?.options.filter((option) => option.separatorBefore).map(({ label }) => label)

  it('group blend modes but describe them to formulas in stored order', () => {
    const layer = layerWith('solid')
    const menu = discretePropertyOptions(layer, 'blendMode')
    expect(menu?.options).toHaveLength(27)
    expect(separators(menu)).toEqual(['Darken', 'Add', 'Overlay', 'Difference', 'Hue'])
    // The menu order is for people; a formula counts in stored order, so regrouping the menu must
    // not move these labels.
    expect(enumDescriptorForPath(layer, 'blendMode')?.labels?.slice(0, 4)).toEqual([
      'Normal',
      'Dissolve',
      'Darken',
      'Multiply',
    ])
    const transfer = discretePropertyOptions(layer, 'effects.fx1.transfer')
    // Value and label are joined to show that sorting keeps them paired: Lighten comes before
    // Screen in the menu but is still stored as 3, and Screen as 2.
    expect(transfer?.options.map(({ value, label }) => value + label)).toEqual([
      '0Blend',
      '1Add',
      '3Lighten',
      '2Screen',
    ])
    expect(separators(transfer)).toEqual(['Add'])
    // Own Way is no blend mode, and this list keeps the order of its definition, with Normal last,
    // although the parameter is called Blend Mode.
    expect(discretePropertyOptions(layer, 'effects.fx1.tone')?.options.map(({ label }) => label)).toEqual([
      'Screen',
      'Own Way',
      'Normal',
    ])
  })

  it('find the option of a stored value, old names included', () => {
    const cap = discretePropertyOptions(layerWith('shape'), 'props.shape.strokeCap')
    // The old name square leads to the option stored as butt, and its label is found the same way,
    // so a project that holds the old name still shows a choice.
    expect(cap && canonicalEnumValue(cap, 'square')).toBe('butt')
    expect(cap && enumValueLabel(cap, 'square')).toBe('Sharp')
    const layer = layerWith('video')
    const samples = discretePropertyOptions(layer, 'effects.fx1.samples')
    expect(samples && enumValueLabel(samples, 64)).toBe('Many')
    const descriptor = enumDescriptorForPath(layer, 'effects.fx1.samples')
    // With optionValues the stored number is not the position: 64 sits at index 1, and 3, which is
    // no option, gives -1.
    expect(descriptor && [2, 64, 3].map((value) => enumValueIndex(descriptor, value))).toEqual([0, 1, -1])
    expect(enumDescriptorForPath(layer, 'effects.fx1.on')).toEqual({ kind: 'checkbox', numeric: true })
  })

  it('belong to the layers that have the property', () => {
    // The same path can exist on one type of layer and not on another, so undefined here means
    // that this layer offers no menu for it.
    const cases: [LayerType, string, 'enum' | 'checkbox' | undefined][] = [
      ['connector', 'props.shape.closed', 'checkbox'],
      ['convexHull', 'props.shape.closed', undefined],
      ['convexHull', 'props.shape.respectArrays', 'checkbox'],
      ['solid', 'props.shape.strokeCap', undefined],
      ['video', 'props.video.opticalFlow.engine', 'enum'],
      ['text', 'props.video.opticalFlow.engine', undefined],
    ]
    for (const [type, path, kind] of cases) {
      expect([type, path, discretePropertyOptions(layerWith(type), path)?.kind]).toEqual([type, path, kind])
    }
    expect(discretePropertyOptions(null, 'blendMode')).toBeUndefined()
  })
})

it('tells the kinds of values apart', () => {
  // An empty array still counts as a gradient, but a stop with only a position does not. Extra
  // fields matter too: a lone r spoils a vec2, while a complete r, g and b makes a colour even
  // beside x and y and without alpha.
  const cases: [unknown, string][] = [
    [[], 'gradient'],
    [[{ pos: 0 }], 'unsupported'],
    [{ x: 1, y: 2 }, 'vec2'],
    [{ x: 1, y: 2, z: 0 }, 'vec3'],
    [{ x: 1, y: 2, r: 0 }, 'unsupported'],
    [{ x: 1, y: 2, r: 0, g: 0, b: 0 }, 'color'],
    [emptyPath(), 'path'],
    [null, 'unsupported'],
  ]
  for (const [value, kind] of cases) expect(valueTypeOf(value)).toBe(kind)
})

it('knows no effect by an inherited name', () => {
  // Every plain object inherits a constructor, so a lookup that didn't check for own keys would
  // return a function here instead of undefined.
  expect(getEffectDefinition({ effectId: 'constructor' })).toBeUndefined()
})
