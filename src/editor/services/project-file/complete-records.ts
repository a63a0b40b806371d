import { generateId } from '../../../base/ids.ts'
import { isRecord } from '../../../base/is-record.ts'
import type { ModifierKind } from '../../../document/records/property-types.ts'
import { valueTypeOf } from '../../../document/records/value-kinds.ts'
import { NEW_MODIFIER_SETTINGS } from '../../state/actions/modifiers.ts'
import { type Check, having, isModifier, isNumber, isText, MODIFIER_CHECKS, VALUE_CHECKS } from '../record-checks.ts'

// What a file or session lacks is filled in or left out, in place; what has a wrong form throws. A number that isn't one
// counts as lacking, and null too, as which it is written to files: it must not cost the user a whole project.

export type Fields = Record<string, unknown>

const isLacking = (value: unknown) => value === undefined || value === null || Number.isNaN(value)

export function demand(isSound: boolean, what: string): asserts isSound {
  if (!isSound) throw new TypeError(`A record has a wrong "${what}".`)
}

/** The records of a list that may be absent, without its empty places. */
export function recordsOf(owner: Fields, name: string): Fields[] {
  const list = owner[name] ?? undefined
  if (list === undefined) {
    delete owner[name]
    return []
  }
  demand(Array.isArray(list), name)
  const records = list.filter((entry) => entry !== null)
  demand(records.every(isRecord), name)
  owner[name] = records
  return records
}

/** Fields that may be absent. */
export function checkOptional(owner: Fields, checks: Readonly<Record<string, Check>>): void {
  for (const [name, check] of Object.entries(checks)) {
    if (isLacking(owner[name]) && !check(owner[name])) delete owner[name]
    demand(owner[name] === undefined || check(owner[name]), name)
  }
}

const isProperty = (value: unknown): value is Fields => isRecord(value) && ('keyframes' in value || 'value' in value)

/** Gives the record each field of the usual one, in the same form. */
export function completeLike(record: Fields, usual: object): void {
  for (const [name, usualField] of Object.entries(usual) as [string, unknown][]) {
    const field = record[name]
    if (isLacking(field)) record[name] = structuredClone(usualField)
    else if (usualField === null) demand(isText(field), name)
    else if (typeof usualField !== 'object') demand(typeof field === typeof usualField, name)
    else if (Array.isArray(usualField)) demand(Array.isArray(field), name)
    else {
      demand(isRecord(field), name)
      if (isProperty(usualField)) completeProperty(field, name, usualField['value'])
      else completeLike(field, usualField)
    }
  }
}

/** Completes each animated property below the record, whatever it stands for; those without any value are taken out. */
export function completeProperties(record: Fields): void {
  for (const [name, field] of Object.entries(record)) {
    if (!isRecord(field)) continue
    if (!isProperty(field)) completeProperties(field)
    else if (!completeProperty(field, name)) delete record[name]
  }
}

const isSoundByItself: Check = (value) => VALUE_CHECKS[valueTypeOf(value)](value)

/** Answers whether it has a value now. */
function completeProperty(property: Fields, name: string, usualValue?: unknown): boolean {
  const isSound = usualValue === undefined ? isSoundByItself : VALUE_CHECKS[valueTypeOf(usualValue)]
  const isThere = (value: unknown) => {
    if (isSound(value)) return true
    demand(/\bnull\b/.test(JSON.stringify(value ?? null)), name)
    return false
  }
  const keys = recordsOf(property, 'keyframes').filter(({ time, value }) => !isLacking(time) && isThere(value))
  for (const key of keys) {
    key['id'] ??= generateId('kf')
    key['easing'] ??= 'linear'
    demand(isNumber(key['time']) && isText(key['id']) && isText(key['easing']), name)
  }
  property['keyframes'] = keys.sort((a, b) => (a['time'] as number) - (b['time'] as number))
  if (!isThere(property['value'])) property['value'] = structuredClone(keys[0]?.['value'] ?? usualValue)
  for (const modifier of recordsOf(property, 'modifiers')) completeModifier(modifier)
  return property['value'] !== undefined
}

const isLinkSource = having({ layerId: isText, path: isText })

function completeModifier(modifier: Fields) {
  // Kinds of a newer version do nothing here.
  if (!MODIFIER_CHECKS.has(modifier['type'])) return
  // One multiplier once counted for every direction.
  if (isRecord(modifier['multiplier'])) modifier['multiplierY'] ??= structuredClone(modifier['multiplier'])
  if (modifier['source'] && !isLinkSource(modifier['source'])) modifier['source'] = null
  // Only its animated settings: the absence of the others has a meaning.
  const usual = Object.entries(NEW_MODIFIER_SETTINGS[modifier['type'] as ModifierKind]())
  completeLike(modifier, Object.fromEntries(usual.filter(([, setting]) => isProperty(setting))))
  completeProperties(modifier)
  demand(isModifier(modifier), 'modifier')
}
