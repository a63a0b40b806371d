import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { layerHasAudio } from '../../../document/evaluation/holding-compositions.ts'
import { layerSourceTime } from '../../../document/evaluation/time-remap.ts'
import type { Asset, Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { anySolo } from '../../../document/records/solo-and-lock.ts'
import { mediumOf } from '../../../document/records/value-predicates.ts'
import { audioWaveformPeaks } from '../../../sound/audio-analysis.ts'
import { greatestPeak } from '../../../sound/peak-pyramid.ts'
import { layerSourceOffset } from '../../state/layers/source-range.ts'
import { layerAsset } from './layer-facts.ts'

const MAX_DEPTH = 8

interface SoundSources {
  compositions: readonly Composition[]
  assets: readonly Asset[]
}

/** How loud a layer is in each stretch between two of the times, which are those of its composition. */
export function layerAudioPeak(
  layer: Layer,
  times: Float64Array,
  sources: SoundSources,
  comp: Composition,
  outer: readonly Composition[] = [],
): Float32Array | null {
  if (outer.length >= MAX_DEPTH || !layerHasAudio(layer, sources.compositions, sources.assets)) return null
  const offset = layerSourceOffset(layer)
  const context = makeEvaluationContext(comp)
  const sourceTimes = times.map((time) => layerSourceTime(layer, offset, time, context))
  const levels =
    layer.type === 'precomp'
      ? nestedLevels(layer, sourceTimes, sources, [...outer, comp])
      : mediumLevels(layer, sourceTimes, sources.assets)
  if (levels) applyVolume(levels, layer, times, comp)
  return levels
}

function mediumLevels(layer: Layer, times: Float64Array, assets: readonly Asset[]): Float32Array | null {
  const asset = layerAsset(layer, assets)
  const sound = asset?.objectUrl ? audioWaveformPeaks(asset.id, asset.objectUrl) : null
  if (!sound) return null
  const levels = new Float32Array(times.length - 1)
  for (let i = 0; i < levels.length; i++) {
    const [a, b] = [times[i]! * sound.hz, times[i + 1]! * sound.hz]
    levels[i] = greatestPeak(sound.peaks, Math.floor(Math.min(a, b)), Math.ceil(Math.max(a, b)))
  }
  return levels
}

/** The sum of what is heard inside a nested composition; none for one that contains itself. */
function nestedLevels(
  { props }: Layer,
  times: Float64Array,
  sources: SoundSources,
  outer: readonly Composition[],
): Float32Array | null {
  const comp = sources.compositions.find(({ id }) => props.type === 'precomp' && id === props.precomp.compId)
  if (!comp || outer.includes(comp)) return null
  const sum = new Float32Array(times.length - 1)
  const isSoloing = anySolo(comp.layers)
  for (const layer of comp.layers) {
    if (layer.audio === false || (isSoloing && !layer.solo)) continue
    const levels = layerAudioPeak(layer, times, sources, comp, outer)
    for (let i = 0; levels && i < sum.length; i++) {
      const middle = (times[i]! + times[i + 1]!) / 2
      if (layer.inPoint <= middle && middle < layer.outPoint) sum[i]! += levels[i]!
    }
  }
  return sum
}

function applyVolume(levels: Float32Array, layer: Layer, times: Float64Array, comp: Composition) {
  const { props } = layer
  const volume = mediumOf(layer)?.volume ?? (props.type === 'precomp' ? props.precomp.volume : undefined)
  if (!volume) return
  const gainOf = (decibels: number) => 10 ** (decibels / 20)
  if (volume.keyframes.length === 0 && !volume.modifiers?.length) {
    const gain = gainOf(volume.value)
    for (let i = 0; gain !== 1 && i < levels.length; i++) levels[i]! *= gain
    return
  }
  const context = makeEvaluationContext(comp, layer, `props.${props.type}.volume`)
  for (let i = 0; i < levels.length; i++) {
    if (levels[i]) levels[i]! *= gainOf(evaluateProperty(volume, (times[i]! + times[i + 1]!) / 2, context))
  }
}
