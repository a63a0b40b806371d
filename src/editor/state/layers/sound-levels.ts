import { piecesOf } from '../../../document/evaluation/cut-pieces.ts'
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { evaluateNotingSound, makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { findLayer } from '../../../document/records/layer-lookup.ts'
import { enabledModifiers } from '../../../document/records/value-predicates.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'

/**
 * Whether the levels of all sounds are known that something in the composition follows. Until then values that follow
 * them stand still, also where they are read to become keyframes. Asks for the missing ones.
 */
export function areSoundLevelsKnown(comp: Composition): boolean {
  return !evaluateNotingSound(() => askForSoundLevels(comp)).lacksSound
}

function askForSoundLevels(comp: Composition) {
  for (const layer of comp.layers) {
    for (const { path, property } of animatedPropertiesOf(layer)) {
      for (const modifier of enabledModifiers(property)) {
        const sound = modifier.type === 'audio' ? findLayer(comp, modifier.layerId) : null
        for (const { inPoint } of sound ? piecesOf(sound, comp.layers) : []) {
          evaluateProperty(property, Math.max(inPoint, 0), makeEvaluationContext(comp, layer, path))
        }
      }
    }
  }
}
