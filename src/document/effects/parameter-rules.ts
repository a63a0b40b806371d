/*
 * Decides what an effect parameter allows: whether it is shown, how low it goes, and whether it
 * takes keyframes and which modifiers. Questions about a path first resolve it to an instance on
 * the layer and a parameter in the effect's definition, then judge by that parameter; paths that
 * resolve to nothing get a permissive or undecided answer. Visibility and the lower bound instead
 * depend on the current value of another parameter, read as a whole number. Nothing here changes
 * the layer.
 */
import { DISCRETE_PROPERTY_PATHS, heldValueAt } from '../records/discrete-properties.ts'
import type { EffectInstance, Layer } from '../records/layer-types.ts'
import type { AnimatedProperty, ModifierKind } from '../records/property-types.ts'
import { HOLD_MODIFIER_KINDS, MODIFIER_KINDS, modifierKindsForType, valueTypeOf } from '../records/value-kinds.ts'
import { getEffectDefinition } from './effect-definitions.ts'
import type { EffectParamDefinition } from './effect-types.ts'

type ParamHolder = Pick<EffectInstance, 'params'>

interface EffectParamPath {
  instanceId: string
  paramId: string
}

/** Reads "effects.<instance id>.<parameter id>"; null for every other path, deeper ones included. */
export function parseEffectParamPath(path: string): EffectParamPath | null {
  // Anything after the third part lands in rest and rejects the path, so
  // effects.fx1.scale.mod.m1.amplitude is not taken for the parameter scale. Empty parts are
  // rejected as well.
  const [root, instanceId, paramId, ...rest] = path.split('.')
  return root === 'effects' && instanceId && paramId && rest.length === 0 ? { instanceId, paramId } : null
}

interface EffectParamRef {
  instance: EffectInstance
  paramId: string
  /** Absent for parameters that an effect keeps beside its definition, such as puppet pins. */
  param: EffectParamDefinition | undefined
}

/** The effect instance and definition behind an effect parameter path. */
export function findEffectParam(layer: Layer, path: string): EffectParamRef | null {
  const parsed = parseEffectParamPath(path)
  const instance = parsed && layer.effects.find(({ id }) => id === parsed.instanceId)
  if (!instance) return null
  // A missing definition or an unlisted parameter leaves param undefined but still returns the
  // instance, which allowedModifierKinds needs for puppet pins.
  const param = getEffectDefinition(instance)?.params.find(({ id }) => id === parsed.paramId)
  return { instance, paramId: parsed.paramId, param }
}

export function isAnimatableParam(param: EffectParamDefinition): boolean {
  return !param.static && param.type !== 'layer' && param.type !== 'mask' && param.id !== 'meshData'
}

export function paramModifierKinds(param: EffectParamDefinition): readonly ModifierKind[] {
  if (!isAnimatableParam(param)) return []
  // Options and switches have nothing between two values, so they get only the modifiers that suit
  // held values. The other types are judged by the kind of their default.
  if (param.type === 'enum' || param.type === 'checkbox') return HOLD_MODIFIER_KINDS
  return modifierKindsForType(valueTypeOf(param.default))
}

/** What another parameter is set to, as the whole number that conditions compare with; modifiers don't count. */
function controllingValue(
  paramId: string,
  instance: ParamHolder,
  definitionParams: readonly EffectParamDefinition[],
  time?: number,
): number {
  // The own-key check keeps a parameter id such as "constructor" from reading what objects
  // inherit.
  const record = Object.hasOwn(instance.params, paramId) ? instance.params[paramId] : undefined
  const value = record && time !== undefined ? heldValueAt(record, time) : record?.value
  // Conditions compare with whole numbers, so 0.6 counts as option 1. A value that is no number
  // falls back to the rounded default, and to 0 without a numeric one.
  if (typeof value === 'number') return Math.round(value)
  const fallback = definitionParams.find(({ id }) => id === paramId)?.default
  return typeof fallback === 'number' ? Math.round(fallback) : 0
}

export function isParamVisible(
  param: EffectParamDefinition,
  instance: ParamHolder,
  definitionParams: readonly EffectParamDefinition[],
  time?: number,
): boolean {
  const { showIf } = param
  if (!showIf) return true
  const value = controllingValue(showIf.param, instance, definitionParams, time)
  // All conditions given must hold together. The check for undefined is needed here because a
  // missing equals would differ from every number; a missing notEquals matches none and needs no
  // such check.
  if (showIf.equals !== undefined && showIf.equals !== value) return false
  if (showIf.notEquals === value) return false
  if (showIf.in && !showIf.in.includes(value)) return false
  return !showIf.notIn?.includes(value)
}

export function effectiveParamMin(
  param: EffectParamDefinition,
  instance: ParamHolder,
  definitionParams: readonly EffectParamDefinition[],
  time?: number,
): number | undefined {
  const { signedIf, max, min } = param
  // Without a maximum there is nothing to mirror, so the plain minimum stands. Otherwise a range
  // of 0 to 50 becomes -50 to 50 while the condition holds.
  if (!signedIf || max === undefined) return min
  return controllingValue(signedIf.param, instance, definitionParams, time) === signedIf.equals ? -max : min
}

/**
 * Finds the property that carries the modifiers, from a path such as transform.rotation or
 * effects.fx1.scale. Undefined means no such property, which canKeyframeModifierField treats as no
 * objection.
 */
function modifiedProperty(layer: Layer, basePath: string): AnimatedProperty | undefined {
  const [root, name, paramId] = basePath.split('.')
  if (!name) return undefined
  if (root !== 'effects') return Object.hasOwn(layer.transform, name) ? transformProperty(layer, name) : undefined
  const params = layer.effects.find(({ id }) => id === name)?.params
  return params && paramId && Object.hasOwn(params, paramId) ? params[paramId] : undefined
}

function transformProperty(layer: Layer, name: string): AnimatedProperty | undefined {
  return layer.transform[name as keyof Layer['transform']]
}

const TIME_MULTIPLIERS = new Set(['multiplier', 'multiplierY', 'multiplierZ'])

function canKeyframeModifierField(layer: Layer, basePath: string, fieldPath: string): boolean {
  const [modifierId, field] = fieldPath.split('.')
  const modifier = modifiedProperty(layer, basePath)?.modifiers?.find(({ id }) => id === modifierId)
  // Refuses only a multiplier of a time modifier that was found; an unknown modifier or another
  // field passes.
  return !(modifier?.type === 'time' && field !== undefined && TIME_MULTIPLIERS.has(field))
}

export function canKeyframePath(layer: Layer, path: string): boolean {
  // This comes before the effect lookup, because parseEffectParamPath returns null for the deeper
  // paths of modifiers. The 5 below is the length of ".mod.", so what follows starts with the
  // modifier's id.
  const modifierStart = path.indexOf('.mod.')
  if (modifierStart >= 0) {
    return canKeyframeModifierField(layer, path.slice(0, modifierStart), path.slice(modifierStart + 5))
  }
  const param = findEffectParam(layer, path)?.param
  // Without a definition to ask, only meshData is refused, by its name; other unknown parameters
  // and paths outside effects pass.
  return param ? isAnimatableParam(param) : parseEffectParamPath(path)?.paramId !== 'meshData'
}

/** The modifiers that a property accepts; undefined leaves it to the kind of its value. */
export function allowedModifierKinds(layer: Layer, path: string): readonly ModifierKind[] | undefined {
  // These paths are matched whole, before any effect is looked up.
  if (DISCRETE_PROPERTY_PATHS.includes(path)) return HOLD_MODIFIER_KINDS
  const found = findEffectParam(layer, path)
  if (!found) return undefined
  if (found.param) return paramModifierKinds(found.param)
  return found.instance.effectId === 'puppet' && found.paramId.startsWith('pin_') ? MODIFIER_KINDS : undefined
}
