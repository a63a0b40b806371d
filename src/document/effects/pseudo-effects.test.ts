/*
 * Checks how the controls that a user defines become the parameters of a pseudo effect, and how
 * the list of controls is kept up. The control helper builds minimal records, which are passed on
 * their own or as a list to be converted, clamped, named or migrated. The definition itself is
 * fetched through getEffectDefinition, as for other effects.
 */
import { describe, expect, it } from 'vitest'
import type { PseudoControl } from '../records/layer-types.ts'
import { getEffectDefinition } from './effect-definitions.ts'
import {
  clampPseudoValue,
  createPseudoControl,
  defaultPseudoColorKind,
  migratePseudoControls,
  nextPseudoControlId,
  pseudoControlParamsState,
  pseudoControlRange,
  pseudoControlsToParams,
  pseudoControlToParam,
  pseudoControlValueType,
  uniquePseudoControlName,
} from './pseudo-effects.ts'

/**
 * The type is written last and cast, so that tests can pass types that the program doesn't know.
 */
function control(type: string, fields: Partial<PseudoControl> = {}): PseudoControl {
  return { id: 'p1', name: 'Control', ...fields, type: type as PseudoControl['type'] }
}

describe('the definition of a pseudo effect', () => {
  it('is made once for each list of controls', () => {
    // The trailing space in the first group is dropped, so both controls share one group.
    const pseudoParams = [control('number', { group: 'LOOK ' }), control('angle', { id: 'p2', group: 'LOOK' })]
    const definition = getEffectDefinition({ effectId: 'pseudo-effect', pseudoParams })
    expect(definition?.paramGroups).toEqual([{ title: 'LOOK' }])
    // The same array must give the same object, not merely an equal one.
    expect(getEffectDefinition({ effectId: 'pseudo-effect', pseudoParams })).toBe(definition)
    expect(getEffectDefinition({ effectId: 'pseudo-effect' })?.params).toEqual([])
  })

  it('makes a layer picker of a control whose type is not known', () => {
    // toString is a name that objects inherit, so it must be treated as unknown like any other.
    for (const type of ['from-the-future', 'toString']) expect(pseudoControlToParam(control(type)).type).toBe('layer')
  })

  it('lists the companions of colours after all controls', () => {
    // The kinds are given as linear, solid but come out as solid, linear with the stored values 1
    // and 2. The checkbox default of 3 becomes 1.
    const paint = control('color', { name: ' Ink ', colorKinds: ['linear', 'solid'] })
    const params = pseudoControlsToParams([paint, control('checkbox', { id: 'p2', defaultNumber: 3 })])
    expect(params.map(({ id }) => id)).toEqual(['p1', 'p2', 'p1_kind', 'p1_stops'])
    expect(params[1]?.default).toBe(1)
    expect(params[2]).toMatchObject({
      name: 'Ink Type',
      options: ['Solid', 'Linear'],
      optionValues: [1, 2],
      default: 1,
      auxOf: 'p1',
    })
    expect(Object.keys(pseudoControlParamsState(paint))).toEqual(['p1', 'p1_kind', 'p1_stops'])

    // With none as the only kind there is no gradient, so the stops are left out. A colour without
    // a list of kinds has no companions at all.
    const none = control('color', { colorKinds: ['none'] })
    expect(defaultPseudoColorKind(none)).toBe('none')
    expect(pseudoControlsToParams([none]).map(({ id }) => id)).toEqual(['p1', 'p1_kind'])
    expect(pseudoControlsToParams([control('color')])).toHaveLength(1)
  })

  it('keeps defaults and values inside the range of the control', () => {
    // A maximum below the minimum is raised to it, which leaves a single value instead of an
    // inverted range.
    expect(pseudoControlRange(control('number', { min: 10, max: 5 }))).toEqual({ min: 10, max: 10 })
    // Two options allow the indexes 0 and 1, so a default of 7 falls back to the last one, and -3
    // to the first.
    const popup = control('popup', { options: ['A', 'B'], defaultNumber: 7 })
    expect(pseudoControlToParam(popup).default).toBe(1)
    expect([2.6, -3].map((value) => clampPseudoValue(popup, value))).toEqual([1, 0])
    // An angle may pass a full turn unless its control asks for the limit.
    expect(clampPseudoValue(control('angle'), 720)).toBe(720)
    expect(clampPseudoValue(control('angle', { limitRange: true }), 720)).toBe(360)
    const whole = control('slider', { integer: true, max: 9 })
    // Each component is rounded and clamped by itself: 3.6 gives 4, -1 gives 0 and 12 gives 9.
    expect(clampPseudoValue(whole, { x: 3.6, y: -1, z: 12 })).toEqual({ x: 4, y: 0, z: 9 })
    expect(clampPseudoValue(whole, 'text')).toBe('text')
  })
})

describe('the list of controls', () => {
  it('gives new controls free ids and names', () => {
    const withIds = (...ids: string[]) => ids.map((id) => control('number', { id }))
    // The results fit a search that starts one above the number of controls and goes up past taken
    // ids: two controls start at p3, which is taken, hence p4, while a lone p5 leaves p2 free.
    expect(nextPseudoControlId(withIds('p1', 'p3'))).toBe('p4')
    expect(nextPseudoControlId(withIds('p2'))).toBe('p3')
    expect(nextPseudoControlId(withIds('p5'))).toBe('p2')
    // Names are compared without regard to case, so "number" blocks "Number", and the next free
    // suffix is 3.
    const named = [control('number', { name: 'number' }), control('number', { id: 'p2', name: 'Number 2' })]
    expect(uniquePseudoControlName('Number', named)).toBe('Number 3')
    // A control doesn't collide with its own name, so p1 may be called Number.
    expect(uniquePseudoControlName('Number', named, 'p1')).toBe('Number')
    expect(createPseudoControl('number', named)).toMatchObject({ id: 'p3', name: 'Number 3', max: 100 })
  })

  it('turns the sliders of earlier projects into numbers', () => {
    const current = [control('number')]
    // A list with nothing to migrate comes back as the same array, so callers can tell by identity
    // that nothing changed.
    expect(migratePseudoControls(current)).toBe(current)
    expect(migratePseudoControls([control('slider'), control('color')]).map(({ type }) => type)).toEqual([
      'number',
      'color',
    ])
    expect(pseudoControlValueType('angle')).toBe('number')
  })
})
