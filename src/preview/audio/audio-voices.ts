import { isAudioOnlyEffect } from '../../document/effects/effect-definitions.ts'
import { evaluateProperty } from '../../document/evaluation/evaluate-property.ts'
import type { EvaluationContext } from '../../document/evaluation/evaluation-context.ts'
import { layerSourceTime, timeRemapSpeed } from '../../document/evaluation/time-remap.ts'
import type { Asset, Composition } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer, MediaAudioProps } from '../../document/records/layer-types.ts'
import { anySolo } from '../../document/records/solo-and-lock.ts'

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
  /** Against the time of the composition; negative plays backwards. */
  speed: number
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
}

const MAX_DEPTH = 8
const SILENT_START: Levels = { volumeDb: 0, bassDb: 0, trebleDb: 0, speed: 1, audioStages: [] }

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

  function collect(inside: Composition, t: number, prefix: string, inherited: Levels) {
    if (open.has(inside.id) || open.size >= MAX_DEPTH) return
    open.add(inside.id)
    const hasSolo = anySolo(inside.layers)
    for (const layer of inside.layers) {
      if (layer.audio === false || (hasSolo && !layer.solo) || t < layer.inPoint || t >= layer.outPoint) continue
      addLayer(layer, inside, t, prefix, inherited)
    }
    open.delete(inside.id)
  }

  function addLayer(layer: Layer, inside: Composition, t: number, prefix: string, inherited: Levels) {
    const { props } = layer
    const context = { comp: inside, compositions, assets, targetLayer: layer }
    if (props.type === 'precomp') {
      const child = nested.get(props.precomp.compId)
      const levels = levelsOf(layer, props.precomp, t, context, inherited)
      if (child)
        collect(child, layerSourceTime(layer, props.precomp.timeOffset, t, context), `${prefix}${layer.id}/`, levels)
      return
    }
    const source = props.type === 'audio' ? props.audio : props.type === 'video' ? props.video : null
    const asset = source && media.get(source.assetId)
    if (!asset?.objectUrl || (props.type === 'video' && asset.hasAudio === false)) return
    voices.push({
      ...levelsOf(layer, source!, t, context, inherited),
      key: prefix + layer.id,
      url: asset.objectUrl,
      mediaTime: layerSourceTime(layer, source!.startTime, t, context),
    })
  }

  collect(comp, time, '', SILENT_START)
  return voices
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
    speed: inherited.speed * (timeRemapSpeed(layer, t, context) ?? 1),
    audioStages: effects.length > 0 ? [{ effects, time: t, context }, ...inherited.audioStages] : inherited.audioStages,
  }
}

function enabledAudioEffects(effects: readonly EffectInstance[]): EffectInstance[] {
  return effects.filter(({ enabled, effectId }) => enabled && isAudioOnlyEffect(effectId))
}
