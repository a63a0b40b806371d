/*
 * Turns a layer's effect list into plain parameter values for one moment. Each effect that takes
 * part goes through evaluateParams, which copies constant parameters straight over and sends the
 * others to evaluateParam. The evaluation target is state shared with the evaluation code, so it
 * is set before such a parameter is evaluated and cleared afterwards.
 */
import { getEffectDefinition } from '../effects/effect-definitions.ts'
import { PSEUDO_EFFECT_ID } from '../effects/pseudo-effects.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { setEvaluationTarget } from '../evaluation/evaluation-context.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../evaluation/frame-types.ts'
import { evaluateHeldProperty } from '../evaluation/held-value.ts'
import type { Composition } from '../records/document-types.ts'
import type { EffectInstance, Layer } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'

/** The layer's enabled effects with their parameters at one time, in the order in which they apply. */
export function evaluateLayerEffects(layer: Layer, t: number, _comp?: Composition): EvaluatedEffect[] {
  const effects: EvaluatedEffect[] = []
  for (const instance of layer.effects) {
    // Only an explicit false switches an effect off here; a missing flag counts as enabled.
    if (instance.enabled === false || instance.effectId === PSEUDO_EFFECT_ID) continue
    const params = evaluateParams(layer, instance, t)
    effects.push({ effectId: instance.effectId, instanceId: instance.id, params })
  }
  return effects
}

function evaluateParams(layer: Layer, instance: EffectInstance, t: number): EvaluatedParams {
  const params: EvaluatedParams = {}
  let hasTarget = false
  try {
    for (const id in instance.params) {
      const property = instance.params[id]!
      // With neither keyframes nor modifiers the stored value is the result at every time, so no
      // target is needed.
      if (property.keyframes.length === 0 && !property.modifiers?.length) {
        params[id] = property.value
        continue
      }
      setEvaluationTarget(layer, `effects.${instance.id}.${id}`)
      hasTarget = true
      params[id] = evaluateParam(instance, id, property, t)
    }
  } finally {
    // Runs after a throw too, so that no later evaluation is credited to this layer's parameter.
    if (hasTarget) setEvaluationTarget()
  }
  return params
}

function evaluateParam(instance: EffectInstance, id: string, property: AnimatedProperty, t: number): PropertyValue {
  const definition = getEffectDefinition(instance)?.params.find((param) => param.id === id)
  // A static parameter gives its stored value even when it has keyframes.
  if (definition?.static) return property.value
  if (definition?.type === 'enum' || definition?.type === 'checkbox') return evaluateHeldProperty(property, t)
  return evaluateProperty(property, t)
}
