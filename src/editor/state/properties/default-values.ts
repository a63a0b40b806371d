import { isSameValue } from '../../../base/same-value.ts'
import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { findEffectParam } from '../../../document/effects/parameter-rules.ts'
import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { layerMatrix2D } from '../../../document/layers/layer-placement.ts'
import { layerLocalOrigin, movedPointSpace } from '../../../document/layers/point-spaces.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { layerPropertyAt } from '../../../document/records/layer-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, ModifierKind } from '../../../document/records/property-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { actsAsAdjustmentLayer, isBornAdjustment, isVec2 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec2, Vector } from '../../../document/records/value-types.ts'
import { pathMiddle } from '../layers/layer-paths.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { getPropertyAtPath } from './property-access.ts'

const MODIFIER_DEFAULTS: Partial<Record<ModifierKind, Record<string, number>>> = {
  wiggle: { frequency: 2, amplitude: 20, phase: 0 },
  // Not the 100 of a new one: the plain level of the sound.
  audio: { multiplier: 1, averageTime: 0 },
  time: { multiplier: 0, multiplierY: 0, multiplierZ: 0 },
  parent: { multiplier: 1, multiplierY: 1, multiplierZ: 1, shift: 0, shiftY: 0, shiftZ: 0 },
}

/** What "Reset" sets a property to; null where there is nothing to reset to. */
export function defaultPropertyValue(
  comp: Composition,
  layer: Layer,
  path: string,
  time: number,
): PropertyValue | null {
  const known = layerPropertyAt(path)?.reset
  if (known !== undefined) return known
  if (path.includes('.mod.')) return modifierDefault(layer, path)
  if (path.startsWith('effects.')) return effectDefault(comp, layer, path, time)
  return getPropertyAtPath(newLayerLike(layer, comp), path)?.value ?? null
}

function modifierDefault(layer: Layer, path: string): number | null {
  const [basePath = '', setting = ''] = path.split('.mod.')
  const [modifierId, field = ''] = setting.split('.')
  const modifier = getPropertyAtPath(layer, basePath)?.modifiers?.find(({ id }) => id === modifierId)
  const defaults = modifier && MODIFIER_DEFAULTS[modifier.type]
  return defaults && Object.hasOwn(defaults, field) ? defaults[field]! : null
}

/** A path is drawn anywhere, also far from the layer's origin. Those of a converted picture stay together round it. */
function defaultAnchor(layer: Layer): Vector {
  const { value } = layer.transform.anchor
  const isAtOrigin = layer.anchorManual === true && value.x === 0 && value.y === 0
  const { x, y } = (isAtOrigin ? null : pathMiddle(layer)) ?? { x: 0, y: 0 }
  return isLayer3D(layer) ? { x, y, z: 0 } : { x, y }
}

/** In space when the layer is, so that depth has a first value too. */
export function newLayerLike(layer: Layer, comp: Composition): Layer {
  const fresh = createLayer(layer.type, comp, {
    adjustment: isBornAdjustment(layer),
    nullLayer: layer.isNull === true,
  })
  if (isLayer3D(layer)) setLayer3D(fresh, true)
  fresh.transform.anchor.value = defaultAnchor(plainRecord(layer))
  return fresh
}

function effectDefault(comp: Composition, layer: Layer, path: string, time: number): PropertyValue | null {
  const found = findEffectParam(layer, path)
  const param = found && getEffectDefinition(found.instance)?.params.find(({ id }) => id === found.paramId)
  if (!param) return null
  const fresh = { [param.id]: staticProperty(copyRecord(param.default)) }
  return centreEffectParams(layer, comp, found.instance.effectId, fresh, time)[param.id]!.value
}

/** Gives a shape its first look again; its kind, path and phase stay. False when the layer refuses. */
export function resetShapeProps(layer: Layer, comp: Composition): boolean {
  if (layer.props.type !== 'shape' || isLayerLockedInComp(layer, comp)) return false
  const { kind, path, phase } = layer.props.shape
  const fresh = newLayerLike(layer, comp)
  if (fresh.props.type !== 'shape') return false
  layer.props.shape = { ...fresh.props.shape, kind, ...(path && { path }), ...(phase !== undefined && { phase }) }
  return true
}

/**
 * A copy of an effect's new parameters, whose points lie round the middle of the layer's picture: only pictures that
 * aren't drawn round the layer's origin need that, and only points that count from there and weren't set.
 */
export function centreEffectParams(
  layer: Layer,
  comp: Composition,
  effectId: string,
  params: Readonly<Record<string, AnimatedProperty>>,
  time: number,
): Record<string, AnimatedProperty> {
  const copy = copyRecord(params) as Record<string, AnimatedProperty>
  const middle = effectOrigin(layer, comp, time)
  if (middle.x === 0 && middle.y === 0) return copy
  for (const { id, default: initial } of EffectRegistry.get(effectId)?.params ?? []) {
    const property = Object.hasOwn(copy, id) ? copy[id]! : null
    const isUnset = property && property.keyframes.length === 0 && isSameValue(property.value, initial)
    if (!isUnset || !isVec2(initial) || movedPointSpace(effectId, id) !== 'local') continue
    property.value = { x: initial.x + middle.x, y: initial.y + middle.y }
  }
  return copy
}

/** The middle of the layer's picture, as its effects count. */
function effectOrigin(layer: Layer, comp: Composition, time: number): Vec2 {
  const origin = layerLocalOrigin(layer, comp, time)
  if (!actsAsAdjustmentLayer(layer) || (origin.x === 0 && origin.y === 0)) return origin
  const { x, y } = applyAffine2D(layerMatrix2D(comp, layer, time), origin)
  return { x: x - comp.width / 2, y: y - comp.height / 2 }
}
