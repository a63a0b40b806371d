import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { PARTICLE_EMITTER_EFFECT_ID } from '../../../render/effects/catalogue/particle-emitter.ts'

const emittersOf = ({ effects }: Layer): EffectInstance[] =>
  effects.filter(({ effectId }) => effectId === PARTICLE_EMITTER_EFFECT_ID)

/** Particles live for a number of frames. Those of the layer last as long as before when frames have another rate. */
export function keepParticleLives(layer: Layer, formerFps: number, fps: number): void {
  if (fps === formerFps) return
  for (const { params } of emittersOf(layer)) {
    const lifetime = params['lifetime']
    if (typeof lifetime?.value !== 'number') continue
    lifetime.value = Math.max(1, Math.round((lifetime.value * fps) / formerFps))
  }
}

/** Particles of the composition last as long as before when `change` sets its rate. */
export function changeKeepingParticleLives(comp: Composition, change: (comp: Composition) => void): void {
  const { fps } = comp
  change(comp)
  for (const layer of comp.layers) keepParticleLives(layer, fps, comp.fps)
}

/** The particles that are there go on when their layer begins so much later than it did. */
export function keepEarlierParticles(layer: Layer, seconds: number): void {
  for (const { params } of emittersOf(layer)) {
    const preRoll = params['preRoll']?.value
    params['preRoll'] = staticProperty((typeof preRoll === 'number' ? preRoll : 0) + seconds)
  }
}
