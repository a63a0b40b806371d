/*
 * Checks which parameters a plan shows, leaves out or freezes, using the real effect catalogue and
 * no rendering. Each test builds an instance from its definition's defaults, overrides some values
 * and compares names or ids that `planParameters` returns. The catalogue has to be installed
 * before the first instance is built, because definitions are looked up in the registry.
 */
import { beforeAll, expect, it } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { planParameters } from './parameter-plan.ts'

beforeAll(installEffectCatalogue)

function effectWith(effectId: string, values: Record<string, AnimatedProperty['value']> = {}): EffectInstance {
  const params = defaultEffectParams(EffectRegistry.get(effectId)!)
  // Ids that the definition lacks are added as well, which is how pins and moved mesh points get
  // into an instance.
  for (const [id, value] of Object.entries(values)) params[id] = { value, keyframes: [] }
  return { id: 'fx', effectId, enabled: true, params }
}

const namesOf = (effect: EffectInstance, time = 0, query = '') =>
  planParameters(effect, time, query)!.shown.map(({ param }) => param.name)

it('shows the parameters that the present settings use', () => {
  expect(namesOf(effectWith('exposure'))).toEqual(['Channels', 'Exposure', 'Offset', 'Gamma Correction'])
  expect(namesOf(effectWith('exposure', { channels: 1 }))).toContain('Red Gamma')
  expect(namesOf(effectWith('exposure', { channels: 1 }))).not.toContain('Gamma Correction')
  expect(namesOf(effectWith('cc-toner'))).toEqual(['Tones', 'Highlights', 'Shadows', 'Blend w. Original'])
  // Index 0 is the channel menu, which stays for every channel; 2 selects the prefix `green`, so
  // index 1 is the first green field.
  expect(namesOf(effectWith('levels-rgba', { channel: 2 }))[1]).toBe('Green Input Black')
  expect(namesOf(effectWith('curves', { channel: 3 })).filter((name) => name.includes('Curve'))).toEqual(['Blue Curve'])
  expect(namesOf(effectWith('transform-fx'))).not.toContain('Uniform Scale')
  // Only labels are lowercased during the comparison, so a query has to arrive in lower case.
  expect(namesOf(effectWith('exposure'), 0, 'gam')).toEqual(['Gamma Correction'])
})

it('follows keyframes of the setting that decides', () => {
  const effect = effectWith('cc-toner')
  const keys = [0, 2].map((tones, index) => ({ id: `k${index}`, time: index, value: tones, easing: 'hold' as const }))
  effect.params['tones'] = { value: 0, keyframes: keys }
  // The keys hold 0 from time 0 and 2 from time 1. `brights` needs at least 2, so it is still
  // hidden at 0.9.
  expect(namesOf(effect, 0.9)).not.toContain('Brights')
  expect(namesOf(effect, 1)).toContain('Brights')
})

it('lists the pins of a puppet by number', () => {
  // Inserted as 10 before 2, which is also their order as strings, so only sorting by number gives
  // the expected list.
  const effect = effectWith('puppet', { pin_10: { x: 0, y: 0 }, pin_2: { x: 0, y: 0 } })
  expect(planParameters(effect, 0, '')!.pins.map(({ name }) => name)).toEqual(['Pin 2', 'Pin 10'])
})

it('freezes the density of a mesh whose points were moved', () => {
  const frozen = (effect: EffectInstance) =>
    planParameters(effect, 0, '')!
      .shown.filter(({ isFrozen }) => isFrozen)
      .map(({ param }) => param.id)
  expect(frozen(effectWith('mesh-warp'))).toEqual([])
  const rect = { x: 0, y: 0, w: 300, h: 300 }
  expect(frozen(effectWith('mesh-warp', { meshData: rect, mv_0_0: { x: 40, y: 0 } }))).toEqual(['rows', 'columns'])
})
