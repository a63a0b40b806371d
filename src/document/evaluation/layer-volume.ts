import { isLayerActiveAt } from '../geometry/draw-rules.ts'
import type { Layer } from '../records/layer-types.ts'
import { interpolateKeyframes } from './keyframe-interpolation.ts'

/** At this many decibels and below, nothing is heard. */
const SILENCE_DB = -60

/** The factor that a layer's volume makes of its sound; null while the layer isn't active. */
export function layerVolumeGain(layer: Layer, t: number): number | null {
  if (!isLayerActiveAt(layer, t)) return null
  const { props } = layer
  const volume = props.type === 'audio' ? props.audio.volume : props.type === 'video' ? props.video.volume : undefined
  if (!volume) return 1
  const decibels = interpolateKeyframes(volume, t)
  return decibels <= SILENCE_DB ? 0 : 10 ** (decibels / 20)
}
