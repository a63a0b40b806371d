/*
 * Reads what a colour parameter of an effect paints with, in one form for the Fill effect and for
 * the colour controls of pseudo effects. readEffectPaint finds the parameter by its path, then the
 * ones beside it for the kind and the stops, and evaluates them at the given time. Missing values
 * get defaults, and the paths in the result name the parameters for kind and stops.
 */
import { findEffectParam } from '../../../../document/effects/parameter-rules.ts'
import {
  PSEUDO_COLOR_KINDS,
  PSEUDO_EFFECT_ID,
  pseudoKindParamId,
  pseudoStopsParamId,
} from '../../../../document/effects/pseudo-effects.ts'
import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import type { EffectInstance, Layer } from '../../../../document/records/layer-types.ts'
import { isColor } from '../../../../document/records/value-predicates.ts'
import type { Color, Gradient } from '../../../../document/records/value-types.ts'
import { DEFAULT_STOPS } from './slot-paint-edits.ts'

interface PaintKindOption {
  label: string
  kind: 'none' | 'solid' | 'linear' | 'radial'
  /** How the effect's parameter says it. */
  index: number
}

/** A colour of an effect that may also be a gradient, or nothing. */
interface EffectPaint {
  /** The Fill effect, not a colour control of a pseudo effect. */
  isFill: boolean
  kinds: readonly PaintKindOption[]
  kind: PaintKindOption['kind']
  kindPath: string
  color: Color
  hasAlpha: boolean
  stops: Gradient
  /** Whether `stops` are the effect's own, and no stand-ins. */
  hasStops: boolean
  stopsPath: string
}

/**
 * The order here is that of the choices; `index` is what the parameter holds, so None comes first
 * with a 3.
 */
const FILL_EFFECT_KINDS: readonly PaintKindOption[] = [
  { label: 'None', kind: 'none', index: 3 },
  { label: 'Solid', kind: 'solid', index: 0 },
  { label: 'Linear', kind: 'linear', index: 1 },
  { label: 'Radial', kind: 'radial', index: 2 },
]
const RED: Color = { r: 1, g: 0, b: 0, a: 1 }
const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

function valueOf(effect: EffectInstance, paramId: string, time: number): unknown {
  const property = effect.params[paramId]
  return property && interpolateKeyframes(property, time)
}

const hasGradient = (value: unknown): value is Gradient => Array.isArray(value) && value.length >= 2

/** Null where the parameter has no companions. */
export function readEffectPaint(layer: Layer, colorPath: string, time: number): EffectPaint | null {
  const found = findEffectParam(layer, colorPath)
  if (!found?.param) return null
  const { instance: effect, param } = found
  const isPseudo = effect.effectId === PSEUDO_EFFECT_ID
  const kindId = isPseudo ? pseudoKindParamId(param.id) : 'fillType'
  const stopsId = isPseudo ? pseudoStopsParamId(param.id) : 'stops'
  // This parameter decides: without it the colour is a plain one and the result is null.
  const kindParam = findEffectParam(layer, `effects.${effect.id}.${kindId}`)?.param
  if (!kindParam) return null
  // Matters for pseudo controls alone: their kinds follow the order of these values, and a value
  // that matches no kind adds nothing.
  const offered = kindParam.optionValues
  const all: readonly PaintKindOption[] = isPseudo ? PSEUDO_COLOR_KINDS : FILL_EFFECT_KINDS
  // Interpolation may give a fraction, so 1.4 is read as 1, linear. Without a value a pseudo
  // control counts as 1 and Fill as 0; a number that no kind has becomes solid.
  const index = Math.round(Number(valueOf(effect, kindId, time) ?? (isPseudo ? 1 : 0)))
  const color = valueOf(effect, param.id, time)
  const shown = isColor(color) ? color : RED
  const stops = valueOf(effect, stopsId, time)
  const fallback = isPseudo
    ? DEFAULT_STOPS
    : [
        { pos: 0, color: shown },
        { pos: 1, color: WHITE },
      ]
  return {
    isFill: !isPseudo,
    hasStops: hasGradient(stops),
    kinds: isPseudo && offered ? offered.flatMap((value) => all.filter((kind) => kind.index === value)) : all,
    kind: all.find((kind) => kind.index === index)?.kind ?? 'solid',
    kindPath: `effects.${effect.id}.${kindId}`,
    color: shown,
    hasAlpha: isPseudo ? param.colorAlpha === true : true,
    stops: hasGradient(stops) ? stops : fallback,
    stopsPath: `effects.${effect.id}.${stopsId}`,
  }
}
