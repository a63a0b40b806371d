import { isAudioOnlyEffect } from '../../document/effects/effect-definitions.ts'
import { evaluateProperty } from '../../document/evaluation/evaluate-property.ts'
import type { EvaluationContext } from '../../document/evaluation/evaluation-context.ts'
import { layerSourceTime, precompSourceTime } from '../../document/evaluation/time-remap.ts'
import { isLayerActiveAt } from '../../document/geometry/draw-rules.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer, MediaAudioProps } from '../../document/records/layer-types.ts'
import { anySolo } from '../../document/records/solo-and-lock.ts'
import { mediumOf } from '../../document/records/value-predicates.ts'

/** The audio effects of one layer, and the time at which their parameters are read. */
export interface AudioStage {
  effects: readonly EffectInstance[]
  time: number
  /** The layer and its composition, in which links and formulas look for what they name. */
  context: EvaluationContext
}

interface Levels {
  volumeDb: number
  bassDb: number
  trebleDb: number
  /** The source's own effects first, then those of the compositions around it. */
  audioStages: readonly AudioStage[]
}

/** One source that is heard at an instant. */
export interface AudioVoice extends Levels {
  /** The same from one instant to the next. */
  key: string
  url: string
  /** In seconds. */
  mediaTime: number
  /** Seconds of the medium per second of the composition, until its next frame; negative plays backwards. */
  speed: number
  /** The place in the medium at any other time of the same frame. */
  mediaTimeAt: TimeMap
}

type TimeMap = (time: number) => number

/** Slower sound isn't heard. */
export const MIN_AUDIBLE_RATE = 0.0625
/** The fastest that sound is played. */
export const MAX_RATE = 16

/** A composition on the way down to the sources. */
interface Place {
  comp: Composition
  /** Its own time. */
  t: number
  /** Its own time at another one of the outermost composition. */
  timeIn: TimeMap
  prefix: string
  levels: Levels
}

const MAX_DEPTH = 8
const AS_RECORDED: Levels = { volumeDb: 0, bassDb: 0, trebleDb: 0, audioStages: [] }

/** Every source that is heard at a time, also in nested compositions. */
export function collectAudioVoices(
  { compositions, assets }: { compositions: readonly Composition[]; assets: readonly Asset[] },
  comp: Composition,
  time: number,
): AudioVoice[] {
  const voices: AudioVoice[] = []
  const open = new Set<string>()
  const media = new Map(assets.map((asset) => [asset.id, asset]))
  const nested = new Map(compositions.map((other) => [other.id, other]))

  function collect(place: Place) {
    const { layers, id } = place.comp
    if (open.has(id) || open.size >= MAX_DEPTH) return
    open.add(id)
    const hasSolo = anySolo(layers)
    for (const layer of layers) {
      if (layer.audio !== false && (!hasSolo || layer.solo) && isLayerActiveAt(layer, place.t)) addLayer(layer, place)
    }
    open.delete(id)
  }

  function addLayer(layer: Layer, { comp: inside, t, timeIn, prefix, levels }: Place) {
    const { props } = layer
    const context = { comp: inside, compositions, assets, targetLayer: layer }
    if (props.type === 'precomp') {
      const child = nested.get(props.precomp.compId)
      if (!child) return
      const timeInChild = (at: number) => precompSourceTime(layer, child, timeIn(at), context)
      collect({
        comp: child,
        t: timeInChild(time),
        timeIn: timeInChild,
        prefix: `${prefix}${layer.id}/`,
        levels: levelsOf(layer, props.precomp, t, context, levels),
      })
      return
    }
    const source = mediumOf(layer)
    const asset = source && media.get(source.assetId)
    if (!asset?.objectUrl || (props.type === 'video' && asset.hasAudio === false)) return
    const mediaTimeAt = (at: number) => layerSourceTime(layer, source!.startTime, timeIn(at), context)
    voices.push({
      ...levelsOf(layer, source!, t, context, levels),
      key: prefix + layer.id,
      url: asset.objectUrl,
      mediaTime: mediaTimeAt(time),
      speed: speedDuring(mediaTimeAt, time, 1 / comp.fps),
      mediaTimeAt,
    })
  }

  collect({ comp, t: time, timeIn: (at) => at, prefix: '', levels: AS_RECORDED })
  return voices
}

/** The middle one of three looks: one of them may see a jump. None sees the next frame, which may begin with one. */
function speedDuring(mediaTimeAt: TimeMap, time: number, duration: number): number {
  const third = (0.999 * duration) / 3
  const places = [0, 1, 2, 3].map((count) => mediaTimeAt(time + count * third))
  const ways = [0, 1, 2].map((index) => places[index + 1]! - places[index]!)
  return ways.toSorted((a, b) => a - b)[1]! / third
}

function levelsOf(
  layer: Layer,
  source: MediaAudioProps,
  t: number,
  context: EvaluationContext,
  inherited: Levels,
): Levels {
  const effects = enabledAudioEffects(layer.effects)
  const read = (name: 'volume' | 'bass' | 'treble') =>
    evaluateProperty(source[name], t, { ...context, targetPath: `props.${layer.props.type}.${name}` })
  return {
    volumeDb: inherited.volumeDb + read('volume'),
    bassDb: inherited.bassDb + read('bass'),
    trebleDb: inherited.trebleDb + read('treble'),
    audioStages: effects.length > 0 ? [{ effects, time: t, context }, ...inherited.audioStages] : inherited.audioStages,
  }
}

function enabledAudioEffects(effects: readonly EffectInstance[]): EffectInstance[] {
  return effects.filter(({ enabled, effectId }) => enabled && isAudioOnlyEffect(effectId))
}
