import { isLayerActiveAt } from '../geometry/draw-rules.ts'
import type { Layer } from '../records/layer-types.ts'
import { mediumOf } from '../records/value-predicates.ts'
import { interpolateKeyframes } from './keyframe-interpolation.ts'

/** At this many decibels and below, nothing is heard. */
export const SILENCE_DB = -60

/** The factor that a layer's volume makes of its sound; null while the layer isn't active. */
export function layerVolumeGain(layer: Layer, t: number): number | null {
  if (!isLayerActiveAt(layer, t)) return null
  const volume = mediumOf(layer)?.volume
  if (!volume) return 1
  const decibels = interpolateKeyframes(volume, t)
  return decibels <= SILENCE_DB ? 0 : 10 ** (decibels / 20)
}
