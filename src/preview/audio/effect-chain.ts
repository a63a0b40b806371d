import { hasAudioProcessors } from './audio-processors.ts'
import type { AudioEffect } from './audio-voices.ts'
import { AUDIO_EFFECT_UNITS, type AudioEffectUnit } from './effect-units.ts'
import type { GraphMoment } from './graph-moments.ts'
import type { ParamWriter } from './param-writers.ts'

/** The effects that a voice runs through. */
export interface AudioEffectChain {
  input: AudioNode
  output: AudioNode
  /** Another one needs another chain. */
  signature: string
  update: (effects: readonly AudioEffect[], write: ParamWriter, moment: GraphMoment) => void
  dispose: () => void
}

/** Differs when a chain has other nodes. */
export function audioChainKey(effects: readonly AudioEffect[]): string {
  return effects
    .map(({ effectId, values }) => {
      if (effectId !== 'audio-pitch') return effectId
      return `${effectId}${(values['highQuality'] ?? 0) >= 0.5 ? ':hq' : ':lq'}`
    })
    .join('|')
}

export function audioChainSignature(effects: readonly AudioEffect[], graph: BaseAudioContext): string {
  return `${hasAudioProcessors(graph) ? 'w1' : 'w0'}|${audioChainKey(effects)}`
}

/** Null when there is nothing to run through. */
export function buildAudioEffectChain(
  graph: BaseAudioContext,
  effects: readonly AudioEffect[],
): AudioEffectChain | null {
  const units: { effectId: string; unit: AudioEffectUnit }[] = []
  for (const { effectId, values } of effects) {
    const create = AUDIO_EFFECT_UNITS.get(effectId)
    if (create) units.push({ effectId, unit: create(graph, values) })
  }
  const [first, last] = [units[0], units.at(-1)]
  if (!first || !last) return null
  units.forEach(({ unit }, index) => index > 0 && units[index - 1]!.unit.output.connect(unit.input))
  return {
    input: first.unit.input,
    output: last.unit.output,
    signature: audioChainSignature(effects, graph),
    update(now, write, moment) {
      const known = now.filter(({ effectId }) => AUDIO_EFFECT_UNITS.has(effectId))
      if (known.length !== units.length) return
      for (const [index, { effectId, values }] of known.entries()) {
        if (effectId !== units[index]!.effectId) return
        units[index]!.unit.update(values, write, moment)
      }
    },
    dispose() {
      for (const { unit } of units) unit.dispose()
    },
  }
}
