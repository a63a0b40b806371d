import type { Rgb } from '../color/color-conversions.ts'
import { layerPropertyAt, type ValueRange } from '../records/layer-properties.ts'
import type { Layer } from '../records/layer-types.ts'
import { isColor, isVec2, isVec3 } from '../records/value-predicates.ts'
import type { Color, PropertyValue } from '../records/value-types.ts'
import { getEffectDefinition } from './effect-definitions.ts'
import type { EffectParamDefinition } from './effect-types.ts'
import { effectiveParamMin, findEffectParam } from './parameter-rules.ts'
import { PSEUDO_EFFECT_ID } from './pseudo-effects.ts'

export const NO_RANGE: ValueRange = Object.freeze({})

const FROM_ZERO: ValueRange = { min: 0 }
/** With fewer decimals, a hand that follows another at 1/60 of its speed would go wrong within a turn. */
const DECIMALS_OF_FACTORS = 6
const FACTOR: ValueRange = { decimals: DECIMALS_OF_FACTORS }

/** By the name of a modifier's setting. */
const RANGE_OF_SETTING: ReadonlyMap<string, ValueRange> = new Map([
  ['frequency', FROM_ZERO],
  ['amplitude', FROM_ZERO],
  ['decay', FROM_ZERO],
  ['maxBounces', { min: 0, max: 20, integer: true }],
  ['averageTime', FROM_ZERO],
  ['multiplier', FACTOR],
  ['multiplierY', FACTOR],
  ['multiplierZ', FACTOR],
])

/** Which values a path takes. The bounds of some effect parameters depend on others, which are read at `time`. */
export function propertyRange(layer: Layer | undefined, path: string, time?: number): ValueRange {
  if (path.includes('.mod.')) return RANGE_OF_SETTING.get(path.slice(path.lastIndexOf('.') + 1)) ?? NO_RANGE
  const known = layerPropertyAt(path)
  if (known) return known.range ?? NO_RANGE
  return layer ? effectParamRange(layer, path, time) : NO_RANGE
}

/** Of what happens so many times per second. With fewer, 128 beats a minute would be off the music within a film. */
const DECIMALS_OF_RATES = 4
/** As many as a number keeps unless its steps are finer. */
const USUAL_DECIMALS = 2

/** Fields that grade in thousandths would otherwise keep hundredths: a step of black that is seen. */
function decimalsOf({ countsAs, step = 1 }: EffectParamDefinition): number | undefined {
  if (countsAs !== undefined) return DECIMALS_OF_RATES
  const decimals = Math.ceil(-Math.log10(step))
  return decimals > USUAL_DECIMALS ? decimals : undefined
}

function effectParamRange(layer: Layer, path: string, time: number | undefined): ValueRange {
  const found = path.startsWith('effects.') ? findEffectParam(layer, path) : null
  if (!found?.param) return NO_RANGE
  const { instance, param } = found
  const { max, integer, unit } = param
  // Formulas may take what the user defined for a factor.
  const isForFormulas = instance.effectId === PSEUDO_EFFECT_ID && param.type === 'number' && !integer
  const decimals = isForFormulas ? DECIMALS_OF_FACTORS : decimalsOf(param)
  const min = effectiveParamMin(param, instance, getEffectDefinition(instance)!.params, time)
  return {
    ...(min !== undefined && { min }),
    ...(max !== undefined && { max }),
    ...(integer && { integer }),
    ...(decimals !== undefined && { decimals }),
    ...(unit && { unit }),
  }
}

/** Those of a field that counts whole turns both ways. */
function areTurns({ min, max }: EffectParamDefinition): boolean {
  return max !== undefined && min === -max && max > 0 && max % 360 === 0
}

/** Which values formulas and sound may give to a path. Fields end after some turns, what turns by itself doesn't. */
export function drivenRange(layer: Layer, path: string, time: number): ValueRange {
  const param = path.startsWith('effects.') ? findEffectParam(layer, path)?.param : undefined
  return param && (param.isEndless || areTurns(param)) ? NO_RANGE : propertyRange(layer, path, time)
}

/** The nearest value in the range; NaN counts as 0. */
export function clampToRange(value: number, range: ValueRange, integerRounding = true): number {
  const { min = -Infinity, max = Infinity } = range
  const isWhole = range.integer === true && integerRounding
  const lower = isWhole ? Math.ceil(min) : min
  const upper = isWhole ? Math.floor(max) : max
  const number = Number.isNaN(value) ? 0 : value
  return Math.max(lower, Math.min(upper, isWhole ? Math.round(number) + 0 : number))
}

/** What every channel of a colour is held to. */
export const COLOR_CHANNEL_RANGE: ValueRange = { min: 0, max: 1 }

/** A colour from elsewhere without alpha stays opaque. */
function clampColor({ r, g, b, a = 1 }: Rgb & { a?: number }): Color {
  return {
    r: clampToRange(r, COLOR_CHANNEL_RANGE),
    g: clampToRange(g, COLOR_CHANNEL_RANGE),
    b: clampToRange(b, COLOR_CHANNEL_RANGE),
    a: clampToRange(a, COLOR_CHANNEL_RANGE),
  }
}

/** Clamps each component. Colours are held between 0 and 1 whatever the range says; other values stay. */
export function clampValueToRange(value: PropertyValue, range: ValueRange): PropertyValue {
  if (typeof value === 'number') return clampToRange(value, range)
  if (isVec3(value)) {
    return { x: clampToRange(value.x, range), y: clampToRange(value.y, range), z: clampToRange(value.z, range) }
  }
  if (isVec2(value)) return { x: clampToRange(value.x, range), y: clampToRange(value.y, range) }
  return isColor(value) ? clampColor(value) : value
}
