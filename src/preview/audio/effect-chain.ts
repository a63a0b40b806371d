import { getEffectDefinition } from '../../document/effects/effect-definitions.ts'
import { evaluateProperty } from '../../document/evaluation/evaluate-property.ts'
import type { EffectInstance } from '../../document/records/layer-types.ts'
import { hasAudioProcessors } from './audio-processors.ts'
import type { AudioStage } from './audio-voices.ts'
import { AUDIO_EFFECT_UNITS, type AudioEffectUnit, type EffectValues } from './effect-units.ts'
import type { GraphMoment } from './graph-moments.ts'
import type { ParamWriter } from './param-writers.ts'

/** The effects that a voice runs through. */
export interface AudioEffectChain {
  input: AudioNode
  output: AudioNode
  /** Another one needs another chain. */
  signature: string
  update: (stages: readonly AudioStage[], write: ParamWriter, moment: GraphMoment) => void
  dispose: () => void
}

interface StagedEffect {
  effect: EffectInstance
  stage: AudioStage
}

function flattenAudioStages(stages: readonly AudioStage[]): StagedEffect[] {
  return stages.flatMap((stage) => stage.effects.map((effect) => ({ effect, stage })))
}

/** The effect's parameters at the time of its stage, as numbers. */
function evaluateEffectParams(effect: EffectInstance, { time, context }: AudioStage): EffectValues {
  const params = getEffectDefinition(effect)?.params ?? []
  return Object.fromEntries(
    params.map(({ id, default: initial }) => {
      const param = Object.hasOwn(effect.params, id) ? effect.params[id] : undefined
      const targetPath = `effects.${effect.id}.${id}`
      const value = Number(param ? evaluateProperty(param, time, { ...context, targetPath }) : initial)
      return [id, Number.isFinite(value) ? value : 0]
    }),
  )
}

/** Differs when a chain has other nodes. */
export function audioChainKey(stages: readonly AudioStage[]): string {
  return flattenAudioStages(stages)
    .map(({ effect, stage }) => {
      if (effect.effectId !== 'audio-pitch') return effect.effectId
      return `${effect.effectId}${(evaluateEffectParams(effect, stage)['highQuality'] ?? 0) >= 0.5 ? ':hq' : ':lq'}`
    })
    .join('|')
}

export function audioChainSignature(stages: readonly AudioStage[], graph: BaseAudioContext): string {
  return `${hasAudioProcessors(graph) ? 'w1' : 'w0'}|${audioChainKey(stages)}`
}

/** Null when there is nothing to run through. */
export function buildAudioEffectChain(graph: BaseAudioContext, stages: readonly AudioStage[]): AudioEffectChain | null {
  const units: { effectId: string; unit: AudioEffectUnit }[] = []
  for (const { effect, stage } of flattenAudioStages(stages)) {
    const create = AUDIO_EFFECT_UNITS.get(effect.effectId)
    if (create) {
      units.push({ effectId: effect.effectId, unit: create(graph, evaluateEffectParams(effect, stage)) })
    }
  }
  const [first, last] = [units[0], units.at(-1)]
  if (!first || !last) return null
  units.forEach(({ unit }, index) => index > 0 && units[index - 1]!.unit.output.connect(unit.input))
  return {
    input: first.unit.input,
    output: last.unit.output,
    signature: audioChainSignature(stages, graph),
    update(now, write, moment) {
      const effects = flattenAudioStages(now).filter(({ effect }) => AUDIO_EFFECT_UNITS.has(effect.effectId))
      if (effects.length !== units.length) return
      for (const [index, { effect, stage }] of effects.entries()) {
        if (effect.effectId !== units[index]!.effectId) return
        units[index]!.unit.update(evaluateEffectParams(effect, stage), write, moment)
      }
    },
    dispose() {
      for (const { unit } of units) unit.dispose()
    },
  }
}
