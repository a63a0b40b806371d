import { isLayerActiveAt } from '../geometry/draw-rules.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import { mediumOf } from '../records/value-predicates.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { interpolateKeyframes } from './keyframe-interpolation.ts'

/** At this many decibels and below, nothing is heard. */
export const SILENCE_DB = -60

/** Evaluates a property with its modifiers. Some of these are evaluated here, so that this can't be imported. */
export type Evaluate = (property: AnimatedProperty<number>, t: number, context: EvaluationContext) => number

/** The factor that a layer's volume makes of its sound; null while the layer isn't active. */
export function layerVolumeGain(
  layer: Layer,
  t: number,
  context: EvaluationContext,
  evaluate: Evaluate,
): number | null {
  if (!isLayerActiveAt(layer, t)) return null
  const volume = mediumOf(layer)?.volume
  if (!volume) return 1
  const decibels = volume.modifiers?.length
    ? evaluate(volume, t, { ...context, targetLayer: layer, targetPath: `props.${layer.type}.volume` })
    : interpolateKeyframes(volume, t)
  return decibels <= SILENCE_DB ? 0 : 10 ** (decibels / 20)
}
