import { isRecord } from '../../base/is-record.ts'
import type { ModifierKind } from '../../document/records/property-types.ts'
import type { ValueKind } from '../../document/records/value-kinds.ts'

// Whether what came out of a file has the form of one of the document's records.

export type Check = (value: unknown) => boolean

export const isText: Check = (value) => typeof value === 'string'
export const isNumber: Check = Number.isFinite
export const optional = (check: Check) => (value: unknown) => value === undefined || check(value)
export const listOf = (check: Check) => (value: unknown) => Array.isArray(value) && value.every(check)
export const having = (fields: Readonly<Record<string, Check>>) => (value: unknown) =>
  isRecord(value) && Object.entries(fields).every(([name, check]) => check(value[name]))

const isPoint = having({ x: isNumber, y: isNumber })
export const isColor = having({ r: isNumber, g: isNumber, b: isNumber })
const isGradient = listOf(having({ pos: isNumber, color: isColor }))
const isSwitch: Check = (value) => isNumber(value) || typeof value === 'boolean'
const isAnything: Check = (value) => value !== undefined && value !== null

export const VALUE_CHECKS: Readonly<Record<ValueKind, Check>> = {
  number: isSwitch,
  boolean: isSwitch,
  string: isText,
  vec2: isPoint,
  vec3: isPoint,
  color: isColor,
  path: having({ vertices: listOf(having({ p: isPoint, in: isPoint, out: isPoint })) }),
  gradient: isGradient,
  unsupported: isAnything,
}

export const animated = (isValue: Check) =>
  having({ value: isValue, keyframes: listOf(having({ id: isText, time: isNumber, value: isValue, easing: isText })) })

const settings = (...names: string[]) => having(Object.fromEntries(names.map((name) => [name, animated(isNumber)])))

export const MODIFIER_CHECKS = new Map<unknown, Check>(
  Object.entries({
    wiggle: settings('frequency', 'amplitude', 'phase'),
    bounce: settings('amplitude', 'decay', 'maxBounces'),
    overshoot: settings('amplitude', 'frequency', 'decay'),
    audio: settings('multiplier', 'multiplierY', 'averageTime'),
    time: settings('multiplier', 'multiplierY'),
    parent: settings('multiplier', 'multiplierY', 'shift', 'shiftY'),
    formula: having({ expression: isText }),
    loop: having({ loopType: isText }),
    framedrop: settings('frameRate'),
    textvar: settings('timeOffset', 'counterValue', 'frameOffset'),
  } satisfies Record<ModifierKind, Check>),
)

export const isModifier: Check = (value) =>
  isRecord(value) && isText(value['id']) && (MODIFIER_CHECKS.get(value['type'])?.(value) ?? false)

/** Records that are found by their ids in plain objects would otherwise find what every object has. */
export const isId: Check = (value) => isText(value) && !((value as string) in Object.prototype)

export const isPseudoControl = having({
  id: isId,
  name: isText,
  type: isText,
  group: optional(isText),
  tooltip: optional(isText),
  min: optional(isNumber),
  max: optional(isNumber),
  defaultNumber: optional(isNumber),
  colorKinds: optional(listOf(isText)),
  defaultColor: optional(isColor),
  defaultStops: optional(isGradient),
  defaultPoint: optional(isPoint),
  options: optional(listOf(isText)),
  layerTypes: optional(listOf(isText)),
})
