/*
 * Turns the effects of a layer into plain parameter values for one moment. Each enabled instance
 * goes one of two ways: a corner pin tied to trackers reads its corners from the tracks, and any
 * other effect evaluates its own properties over the defaults of those it lacks. These defaults
 * are remembered per `params` object in a module-wide weak map. How a single value is read, fixed,
 * held or interpolated, depends on the definition of its parameter.
 */
import { getEffectDefinition } from '../effects/effect-definitions.ts'
import { EffectRegistry } from '../effects/effect-registry.ts'
import { PSEUDO_EFFECT_ID } from '../effects/pseudo-effects.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { type EvaluationContext, makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { evaluateHeldProperty } from '../evaluation/held-value.ts'
import { linkedTrackPoint } from '../evaluation/linked-track-point.ts'
import { roundsAt } from '../evaluation/modifiers/drift.ts'
import { CORNER_PIN_CORNERS, cornerTrackerRef, isPinnedToTrackers } from '../geometry/corner-pin-trackers.ts'
import type { Composition } from '../records/document-types.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../records/evaluated-types.ts'
import type { EffectInstance, Layer } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import { enabledModifiers } from '../records/value-predicates.ts'
import type { PropertyValue } from '../records/value-types.ts'

/** The layer's enabled effects with their parameters at one time, in the order in which they apply. */
export function evaluateLayerEffects(layer: Layer, t: number, comp: Composition): EvaluatedEffect[] {
  const effects: EvaluatedEffect[] = []
  for (const instance of layer.effects) {
    // Only an explicit false turns an effect off; an instance without `enabled` counts as on.
    if (instance.enabled === false || instance.effectId === PSEUDO_EFFECT_ID) continue
    const readParams = isPinnedToTrackers(instance) ? trackedCorners : evaluateParams
    const params = readParams(comp, layer, instance, t)
    effects.push({ effectId: instance.effectId, instanceId: instance.id, params })
  }
  return effects
}

/**
 * The result holds just the corners, none of the instance's other parameters. A corner with no
 * tracker, or whose tracker gives no point at this time, falls to (0, 0).
 */
export function trackedCorners(comp: Composition, layer: Layer, instance: EffectInstance, t: number): EvaluatedParams {
  const context = makeEvaluationContext(comp)
  const params: EvaluatedParams = {}
  for (const { id } of CORNER_PIN_CORNERS) {
    const ref = cornerTrackerRef(instance, id)
    const path = `effects.${instance.id}.${id}`
    const point = ref && linkedTrackPoint(context, t, ref.layerId, ref.trackerId, layer, path)
    params[id] = point ?? { x: 0, y: 0 }
  }
  return params
}

/**
 * Keyed by the identity of `params`, so it relies on edits replacing that object: a parameter
 * added or removed in place would leave stale defaults behind. Being weak, the map does not keep
 * discarded objects alive.
 */
const missingParams = new WeakMap<EffectInstance['params'], EvaluatedParams>()

/** The defaults of what an effect from an older file or preset lacks. */
function defaultsOfMissing({ effectId, params }: EffectInstance): EvaluatedParams {
  let defaults = missingParams.get(params)
  if (!defaults) {
    // An effect that the registry does not know has no parameters to fill in and gets an empty
    // record. Parameters marked `staysMissing` are left out, so that their absence can still be
    // told from a default.
    const missing = (EffectRegistry.get(effectId)?.params ?? []).filter(
      ({ id, staysMissing }) => !staysMissing && params[id] === undefined,
    )
    // The default values themselves are shared, not copied, so a colour or point from here must
    // not be changed in place.
    defaults = Object.fromEntries(missing.map((param) => [param.id, param.default]))
    missingParams.set(params, defaults)
  }
  return defaults
}

function evaluateParams(comp: Composition, layer: Layer, instance: EffectInstance, t: number): EvaluatedParams {
  // The copy is needed because the loop writes into it, and the remembered defaults must stay as
  // they are. Own values come later and win over defaults.
  const params: EvaluatedParams = { ...defaultsOfMissing(instance) }
  for (const id in instance.params) {
    const property = instance.params[id]!
    // A parameter without keyframes and modifiers is the same at every time, so its value is taken
    // without building a context.
    if (property.keyframes.length === 0 && !property.modifiers?.length) {
      params[id] = property.value
      continue
    }
    const context = makeEvaluationContext(comp, layer, `effects.${instance.id}.${id}`)
    params[id] = evaluateEffectParam(instance, id, property, t, context)
    // `countsAs` names a second entry that receives the count of rounds next to the value itself.
    // Any enabled modifier leaves that entry unset, because `roundsAt` is given the property
    // alone, without the evaluation context.
    const count = getEffectDefinition(instance)?.params.find((param) => param.id === id)?.countsAs
    if (count && enabledModifiers(property).length === 0) {
      params[count] = roundsAt(property as AnimatedProperty<number>, t)
    }
  }
  return params
}

export function evaluateEffectParam(
  instance: EffectInstance,
  id: string,
  property: AnimatedProperty,
  t: number,
  context: EvaluationContext,
): PropertyValue {
  // A `static` parameter ignores its keyframes. Enums and checkboxes are held, since a checkbox
  // keyed from 0 to 1 has no meaning at 0.5. A parameter without a definition is evaluated like
  // any ordinary number.
  const definition = getEffectDefinition(instance)?.params.find((param) => param.id === id)
  if (definition?.static) return property.value
  if (definition?.type === 'enum' || definition?.type === 'checkbox') return evaluateHeldProperty(property, t, context)
  return evaluateProperty(property, t, context)
}
