import { isSameValue } from '../../base/same-value.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { isPinnedToTrackers } from '../geometry/corner-pin-trackers.ts'
import { isAnimatedProperty } from '../records/discrete-properties.ts'
import type { Composition } from '../records/document-types.ts'
import type { EffectInstance, Layer, LayerProps } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { evaluateEffectParam, trackedCorners } from './layer-effects.ts'
import { staticProperty } from './layer-factory.ts'

/**
 * The layer with what its modifiers make of its own properties and those of its effects at a time, in place of the
 * modifiers, so that it can be measured and drawn outside its composition. The transform keeps its modifiers. A layer
 * that has none is returned itself, and a copy as long as its values stay the same: ask only for records that no one
 * changes any more.
 */
export function evaluatedLayer(layer: Layer, comp: Composition, t: number): Layer {
  const props = knownCopy(layer.props, evaluatedProps(layer, comp, t))
  const copies = layer.effects.map((effect) => evaluatedEffect(effect, layer, comp, t))
  const isPlain = copies.every((copy, index) => copy === layer.effects[index])
  const effects = knownCopy(layer.effects, isPlain ? layer.effects : copies)
  return props === layer.props && effects === layer.effects ? layer : knownCopy(layer, { ...layer, props, effects })
}

/** The same for the layer's own properties alone. Every call makes a copy of its own. */
export function evaluatedProps(layer: Layer, comp: Composition, t: number): LayerProps {
  return evaluatedRecord(layer.props, 'props', (property, path) =>
    evaluateProperty(property, t, makeEvaluationContext(comp, layer, path)),
  )
}

function evaluatedEffect(effect: EffectInstance, layer: Layer, comp: Composition, t: number): EffectInstance {
  if (!effect.enabled) return effect
  if (isPinnedToTrackers(effect)) {
    const corners = Object.entries(trackedCorners(comp, layer, effect, t))
    const params = Object.fromEntries(corners.map(([id, value]) => [id, staticProperty(value)]))
    return { ...effect, cornerPinMode: 'manual', params }
  }
  const params = evaluatedRecord(effect.params, `effects.${effect.id}`, (property, path, id) =>
    evaluateEffectParam(effect, id, property, t, makeEvaluationContext(comp, layer, path)),
  )
  return params === effect.params ? effect : { ...effect, params }
}

type Evaluate = (property: AnimatedProperty, path: string, name: string) => PropertyValue

function evaluatedRecord<T extends object>(record: T, path: string, evaluate: Evaluate): T {
  let copy: T | null = null
  for (const name in record) {
    const member = record[name]
    // Lists hold samples and styles, but no properties.
    if (typeof member !== 'object' || member === null || Array.isArray(member)) continue
    const shown = isAnimatedProperty(member)
      ? evaluatedMember(member, path, name, evaluate)
      : evaluatedRecord(member, `${path}.${name}`, evaluate)
    if (shown !== member) (copy ??= { ...record })[name] = shown as typeof member
  }
  return copy ?? record
}

function evaluatedMember(property: AnimatedProperty, path: string, name: string, evaluate: Evaluate) {
  // A text's modifiers choose among the styles of its keys, and need nothing but the time.
  if (!property.modifiers?.length || (path === 'props.text' && name === 'content')) return property
  const value = evaluate(property, `${path}.${name}`, name)
  // What is keyed counts before the styles of a keyed text, so a key has to remain.
  const keyframes = property.keyframes.slice(0, 1).map((key) => ({ ...key, value }))
  return { ...property, value, keyframes, modifiers: [] }
}

const lastCopies = new WeakMap<object, object>()

/** The last copy of the same record, if it holds the same. */
function knownCopy<T extends object>(record: T, copy: T): T {
  if (copy === record) return record
  const last = lastCopies.get(record) as T | undefined
  if (last && isSameValue(last, copy)) return last
  lastCopies.set(record, copy)
  return copy
}
