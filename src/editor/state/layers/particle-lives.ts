import type { Composition } from '../../../document/records/document-types.ts'
import { PARTICLE_EMITTER_EFFECT_ID } from '../../../render/effects/catalogue/particle-emitter.ts'

/** Particles live for a number of frames. Those of the composition last as long as before when `change` sets its rate. */
export function changeKeepingParticleLives(comp: Composition, change: (comp: Composition) => void): void {
  const { fps } = comp
  change(comp)
  if (comp.fps === fps) return
  for (const { effectId, params } of comp.layers.flatMap(({ effects }) => effects)) {
    const lifetime = effectId === PARTICLE_EMITTER_EFFECT_ID ? params['lifetime'] : undefined
    if (typeof lifetime?.value !== 'number') continue
    lifetime.value = Math.max(1, Math.round((lifetime.value * comp.fps) / fps))
  }
}
