/*
 * Turns compositions, layers, properties and effect parameters into plain objects that a tool can
 * return as JSON. The functions read the editor store for the open composition, the playhead and
 * the project, and write nothing back. A property travels with its layer, composition and path,
 * because running its modifiers needs all of them. Fields left undefined drop out of the JSON, so
 * a missing field tells a client that it does not apply.
 */
import { effectDisplayName } from '../document/effects/effect-definitions.ts'
import type { EffectParamDefinition } from '../document/effects/effect-types.ts'
import { evaluateProperty } from '../document/evaluation/evaluate-property.ts'
import type { EvaluationContext } from '../document/evaluation/evaluation-context.ts'
import { interpolateKeyframes } from '../document/evaluation/keyframe-interpolation.ts'
import { isAnimatedProperty } from '../document/records/discrete-properties.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { AnimatedProperty } from '../document/records/property-types.ts'
import { isLayer3D } from '../document/records/three-d-switch.ts'
import { enabledModifiers, isModifierEnabled } from '../document/records/value-predicates.ts'
import { editorStore } from '../editor/state/editor-store.ts'
import { requireActiveLayer } from './tool-targets.ts'

// What clients are told of records. A model reads all of it, so long values and lists are left out.

const MAX_VALUE_LENGTH = 1500
const MAX_KEYFRAMES = 50

function summarizeValue(value: unknown): unknown {
  // Undefined is measured and sent as null, since JSON.stringify gives no string for it. A value
  // of exactly 1500 characters still goes out whole.
  const { length } = JSON.stringify(value ?? null)
  return length > MAX_VALUE_LENGTH ? `<complex value, ${length} bytes of JSON omitted>` : (value ?? null)
}

export function summarizeComp({ id, name, width, height, fps, duration, bgColor, layers }: Composition) {
  const active = editorStore.getState().project.activeCompId === id
  return { id, name, width, height, fps, duration, bgColor, layerCount: layers.length, active }
}

/**
 * The layer must be the very object held in `comp.layers`: the index is found by identity, and a
 * copy would report -1.
 */
export function summarizeLayer(layer: Layer, comp: Composition) {
  const { id, name, type, inPoint, outPoint, visible, locked, blendMode } = layer
  const { currentTime } = editorStore.getState()
  return {
    id,
    name,
    type,
    kind: layer.isNull ? 'null' : layer.adjustment ? 'adjustment' : type,
    index: comp.layers.indexOf(layer),
    inPoint,
    outPoint,
    visible,
    locked: Boolean(locked),
    solo: Boolean(layer.solo),
    threeD: isLayer3D(layer),
    parentId: layer.parentId ?? null,
    blendMode: isAnimatedProperty(blendMode) ? interpolateKeyframes(blendMode, currentTime) : blendMode,
    effects: layer.effects.map((effect) => ({
      id: effect.id,
      effectId: effect.effectId,
      name: effectDisplayName(effect),
      enabled: effect.enabled,
    })),
  }
}

export function summarizeActiveLayer(layerId: string) {
  // Takes an id and not a record, so that the layer is looked up at the moment of the call.
  const { layer, comp } = requireActiveLayer(layerId)
  return summarizeLayer(layer, comp)
}

export function formulaOf({ modifiers }: AnimatedProperty) {
  // Finds a disabled formula too, which is why summarizeProperty checks separately whether it is
  // enabled.
  return modifiers?.find((modifier) => modifier.type === 'formula')
}

/** A property with its place in the active composition. */
export interface PlacedProperty {
  comp: Composition
  layer: Layer
  path: string
  property: AnimatedProperty
}

export function contextOf({ comp, layer, path }: PlacedProperty): EvaluationContext {
  const { compositions, assets } = editorStore.getState().project
  return { comp, compositions, assets, targetLayer: layer, targetPath: path }
}

function summarizeAnimation(property: AnimatedProperty, at: number) {
  // With 70 keyframes this is 20; with 50 or fewer it is zero or negative, and the field is left
  // out.
  const omitted = property.keyframes.length - MAX_KEYFRAMES
  return {
    valueAtPlayhead: summarizeValue(interpolateKeyframes(property, at)),
    keyframes: property.keyframes
      .slice(0, MAX_KEYFRAMES)
      .map(({ id, time, value, easing }) => ({ id, time, value: summarizeValue(value), easing })),
    keyframesOmitted: omitted > 0 ? omitted : undefined,
  }
}

export function summarizeProperty(placed: PlacedProperty, time: number) {
  const { property } = placed
  const { value, keyframes, modifiers } = property
  const formula = formulaOf(property)
  // Variables of a text leave their names in it.
  const isModified = enabledModifiers(property).some(({ type }) => type !== 'textvar')
  // `value` is the stored value, without keyframes or modifiers. The spread adds nothing for a
  // property without keyframes, and the modified value appears only where an enabled modifier
  // other than `textvar` can change the result. A disabled formula is still listed with its
  // expression, marked as disabled.
  return {
    value: summarizeValue(value),
    animated: keyframes.length > 0,
    ...(keyframes.length > 0 && summarizeAnimation(property, time)),
    modifiedValueAtPlayhead: isModified
      ? summarizeValue(evaluateProperty(property, time, contextOf(placed)))
      : undefined,
    modifiers: modifiers?.length ? modifiers.map(({ type }) => type) : undefined,
    formula: formula?.expression,
    disabled: formula && !isModifierEnabled(formula) ? true : undefined,
  }
}

/** `optionValues` stands where a dropdown stores other numbers than the positions of its options. */
export function summarizeEffectParam(param: EffectParamDefinition) {
  const { id, name, type, min, max, options, optionValues } = param
  return { id, name, type, default: summarizeValue(param.default), min, max, options, optionValues }
}
