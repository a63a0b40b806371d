import type { Rgb } from '../color/color-conversions.ts'
import { effectiveParamMin, findEffectParam } from '../effects/parameter-rules.ts'
import { getEffectDefinition } from '../effects/effect-definitions.ts'
import type { Layer } from './layer-types.ts'
import { isAnglePath, mediaMemberOf } from './property-paths.ts'
import { isColor, isVec2, isVec3 } from './value-predicates.ts'
import type { Color, PropertyValue } from './value-types.ts'

/** Without a bound, that side is open. */
export interface ValueRange {
  readonly min?: number
  readonly max?: number
  /** Whole numbers only. */
  readonly integer?: boolean
  /** Only effect parameters bring their own. */
  readonly unit?: string
}

export const NO_RANGE: ValueRange = Object.freeze({})

const FROM_ZERO: ValueRange = { min: 0 }
const FROM_ONE: ValueRange = { min: 1 }
const PERCENT: ValueRange = { min: 0, max: 100 }

/** By the name of a modifier's setting. */
const RANGE_OF_SETTING: ReadonlyMap<string, ValueRange> = new Map([
  ['frequency', FROM_ZERO],
  ['amplitude', FROM_ZERO],
  ['decay', FROM_ZERO],
  ['maxBounces', { min: 0, max: 20, integer: true }],
  ['averageTime', FROM_ZERO],
])

const RANGE_OF_PATH: ReadonlyMap<string, ValueRange> = new Map([
  ['transform.opacity', PERCENT],
  ['props.camera.zoom', FROM_ONE],
  ['props.camera.orthoScale', FROM_ONE],
  ['props.camera.focusDistance', FROM_ONE],
  ['props.camera.fStop', { min: 0.1 }],
  ['props.camera.blades', { min: 0, integer: true }],
  ['props.camera.apertureRatio', { min: 0.01 }],
  ['props.shape.strokeWidth', FROM_ZERO],
  ['props.shape.cornerRadius', FROM_ZERO],
  ['props.shape.points', { min: 3, max: 24, integer: true }],
  ['props.shape.innerRadius', { min: 0.05, max: 1 }],
  ['props.shape.trimStart', PERCENT],
  ['props.shape.trimEnd', PERCENT],
  ['props.shape.dash', FROM_ZERO],
  ['props.shape.dashGap', FROM_ZERO],
  ['props.shape.taperStart', PERCENT],
  ['props.shape.taperStartWidth', PERCENT],
  ['props.shape.taperStartEase', PERCENT],
  ['props.shape.taperEnd', PERCENT],
  ['props.shape.taperEndWidth', PERCENT],
  ['props.shape.taperEndEase', PERCENT],
  ['props.text.boxSize', { min: 16 }],
  ['props.video.tracking.stabilize.strength', PERCENT],
  ['props.video.opticalFlow.shutterAngle', { min: 0, max: 3600 }],
])

const DECIBELS: ValueRange = { min: -60, max: 60 }

/** Which values a path takes. The bounds of some effect parameters depend on others, which are read at `time`. */
export function propertyRange(layer: Layer | undefined, path: string, time?: number): ValueRange {
  if (isAnglePath(path)) return NO_RANGE
  if (path.includes('.mod.')) return RANGE_OF_SETTING.get(path.slice(path.lastIndexOf('.') + 1)) ?? NO_RANGE
  const known = RANGE_OF_PATH.get(path)
  if (known) return known
  const mediaMember = mediaMemberOf(path)
  if (mediaMember) return mediaMember === 'timeRemap' ? FROM_ZERO : DECIBELS
  return layer ? effectParamRange(layer, path, time) : NO_RANGE
}

function effectParamRange(layer: Layer, path: string, time: number | undefined): ValueRange {
  const found = path.startsWith('effects.') ? findEffectParam(layer, path) : null
  if (!found?.param) return NO_RANGE
  const { instance, param } = found
  const { max, integer, unit } = param
  const min = effectiveParamMin(param, instance, getEffectDefinition(instance)!.params, time)
  return {
    ...(min !== undefined && { min }),
    ...(max !== undefined && { max }),
    ...(integer && { integer }),
    ...(unit && { unit }),
  }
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
