import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { findEffectParam } from '../../../document/effects/parameter-rules.ts'
import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import {
  createLayer,
  defaultCameraProps,
  defaultCameraTransform,
  defaultTransform,
} from '../../../document/layers/layer-factory.ts'
import { layerMatrix2D } from '../../../document/layers/layer-placement.ts'
import { EFFECTS_CENTERED_ON_CONTENT, layerLocalOrigin } from '../../../document/layers/point-spaces.ts'
import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { layerPropertyAt } from '../../../document/records/layer-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, ModifierKind } from '../../../document/records/property-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { actsAsAdjustmentLayer, isBornAdjustment, isVec2 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vector } from '../../../document/records/value-types.ts'
import { pathMiddle } from '../layers/layer-paths.ts'
import { copyRecord } from '../working-copy.ts'
import { getPropertyAtPath } from './property-access.ts'

const MODIFIER_DEFAULTS: Partial<Record<ModifierKind, Record<string, number>>> = {
  wiggle: { frequency: 2, amplitude: 20, phase: 0 },
  // Not the 100 of a new one: the plain level of the sound.
  audio: { multiplier: 1, averageTime: 0 },
  time: { multiplier: 0, multiplierY: 0, multiplierZ: 0 },
  parent: { multiplier: 1, multiplierY: 1, multiplierZ: 1, shift: 0, shiftY: 0, shiftZ: 0 },
}

/** What "Reset" sets a property to; null where there is nothing to reset to. */
export function defaultPropertyValue(comp: Composition, layer: Layer, path: string): PropertyValue | null {
  const known = layerPropertyAt(path)?.reset
  if (known !== undefined) return known
  if (path.includes('.mod.')) return modifierDefault(layer, path)
  const [root, name, member, ...deeper] = path.split('.')
  if (root === 'transform') return transformDefault(comp, layer, name ?? '')
  if (root === 'effects') return effectDefault(layer, path)
  if (root !== 'props' || name !== 'camera' || layer.type !== 'camera' || deeper.length > 0) return null
  const property = new Map(Object.entries(defaultCameraProps(comp.width))).get(member ?? '')
  return isAnimatedProperty(property) ? property.value : null
}

function modifierDefault(layer: Layer, path: string): number | null {
  const [basePath = '', setting = ''] = path.split('.mod.')
  const [modifierId, field = ''] = setting.split('.')
  const modifier = getPropertyAtPath(layer, basePath)?.modifiers?.find(({ id }) => id === modifierId)
  const defaults = modifier && MODIFIER_DEFAULTS[modifier.type]
  return defaults && Object.hasOwn(defaults, field) ? defaults[field]! : null
}

/** A path is drawn anywhere, also far from the layer's origin. Those of a converted picture stay together round it. */
export function defaultAnchor(layer: Layer): Vector {
  const { value } = layer.transform.anchor
  const isAtOrigin = layer.anchorManual === true && value.x === 0 && value.y === 0
  const { x, y } = (isAtOrigin ? null : pathMiddle(layer)) ?? { x: 0, y: 0 }
  return isLayer3D(layer) ? { x, y, z: 0 } : { x, y }
}

function transformDefault(comp: Composition, layer: Layer, name: string): PropertyValue | null {
  if (name === 'anchor') return defaultAnchor(layer)
  const center = { x: comp.width / 2, y: comp.height / 2 }
  const flat = defaultTransform(center)
  const zero = { x: 0, y: 0, z: 0 }
  const defaults = isLayer3D(layer)
    ? {
        position: layer.type === 'camera' ? defaultCameraTransform(comp).position.value : { ...center, z: 0 },
        scale: { x: 100, y: 100, z: 100 },
        orientation: zero,
        rotation: 0,
        xRotation: 0,
        yRotation: 0,
        opacity: 100,
      }
    : Object.fromEntries(Object.entries(flat).map(([key, property]) => [key, property.value]))
  return new Map<string, PropertyValue>(Object.entries(defaults)).get(name) ?? null
}

function effectDefault(layer: Layer, path: string): PropertyValue | null {
  const found = findEffectParam(layer, path)
  const param = found && getEffectDefinition(found.instance)?.params.find(({ id }) => id === found.paramId)
  return param ? copyRecord(param.default) : null
}

/** Gives a shape its first look again; its kind, path and phase stay. False when the layer refuses. */
export function resetShapeProps(layer: Layer, comp: Composition): boolean {
  if (layer.props.type !== 'shape' || isLayerLockedInComp(layer, comp)) return false
  const { kind, path, phase } = layer.props.shape
  const fresh = createLayer('shape', comp, {
    shapeKind: kind,
    adjustment: isBornAdjustment(layer),
    nullLayer: layer.isNull === true,
  })
  if (fresh.props.type !== 'shape') return false
  layer.props.shape = { ...fresh.props.shape, kind, ...(path && { path }), ...(phase !== undefined && { phase }) }
  return true
}

/**
 * A copy of an effect's new parameters, whose centre lies where the layer's picture has its own: only pictures that
 * aren't drawn round the layer's origin need that, and only centres that count from there.
 */
export function centreEffectParams(
  layer: Layer,
  comp: Composition,
  effectId: string,
  params: Readonly<Record<string, AnimatedProperty>>,
  time: number,
): Record<string, AnimatedProperty> {
  const copy = copyRecord(params) as Record<string, AnimatedProperty>
  if (EFFECTS_CENTERED_ON_CONTENT.has(effectId)) return copy
  const center = copy['center']
  const origin = layerLocalOrigin(layer, comp, time)
  const isAtOrigin = isVec2(center?.value) && center.value.x === 0 && center.value.y === 0
  if (!center || !isAtOrigin || center.keyframes.length > 0 || (origin.x === 0 && origin.y === 0)) return copy
  center.value = origin
  if (!actsAsAdjustmentLayer(layer)) return copy
  const inComp = applyAffine2D(layerMatrix2D(comp, layer, time), origin)
  center.value = { x: inComp.x - comp.width / 2, y: inComp.y - comp.height / 2 }
  return copy
}
