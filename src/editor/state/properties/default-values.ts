import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { findEffectParam } from '../../../document/effects/parameter-rules.ts'
import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { layerMatrix2D } from '../../../document/geometry/layer-placement.ts'
import { EFFECTS_CENTERED_ON_CONTENT, layerLocalOrigin } from '../../../document/geometry/point-spaces.ts'
import { isLayer3D } from '../../../document/geometry/three-d-switch.ts'
import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import {
  createLayer,
  defaultCameraProps,
  defaultCameraTransform,
  defaultTransform,
} from '../../../document/records/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, ModifierKind } from '../../../document/records/property-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { actsAsAdjustmentLayer, isBornAdjustment, isVec2 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { copyRecord } from '../working-copy.ts'
import { getPropertyAtPath } from './property-access.ts'

const DISCRETE_DEFAULTS = new Map<string, PropertyValue>([
  ['blendMode', 'normal'],
  ['props.shape.strokeCap', 'round'],
  ['props.shape.strokeJoin', 'round'],
  ['props.shape.closed', false],
  ['props.shape.respectArrays', false],
  ['props.shape.fillOverStroke', false],
  ['props.shape.strokePosition', 'center'],
])

const MODIFIER_DEFAULTS: Partial<Record<ModifierKind, Record<string, number>>> = {
  wiggle: { frequency: 2, amplitude: 20, phase: 0 },
  // Not the 100 of a new one: the plain level of the sound.
  audio: { multiplier: 1, averageTime: 0 },
  time: { multiplier: 0, multiplierY: 0, multiplierZ: 0 },
  parent: { multiplier: 1, multiplierY: 1, multiplierZ: 1, shift: 0, shiftY: 0, shiftZ: 0 },
}

/** By the last part of "props.<type>.<member>". */
const MEMBER_DEFAULTS = new Map<string, number>([
  ['strokeWidth', 0],
  ['cornerRadius', 0],
  ['trimStart', 0],
  ['trimEnd', 100],
  ['trimOffset', 0],
  ['gradientOffset', 0],
  ['dash', 0],
  ['dashGap', 0],
  ['dashOffset', 0],
  ['taperStart', 0],
  ['taperEnd', 0],
  ['taperStartWidth', 0],
  ['taperEndWidth', 0],
  ['taperStartEase', 0],
  ['taperEndEase', 0],
  ['fontSize', 64],
  ['letterSpacing', 0],
  ['lineHeight', 1.2],
  // Decibels.
  ['volume', 0],
])

/** What "Reset" sets a property to; null where there is nothing to reset to. */
export function defaultPropertyValue(comp: Composition, layer: Layer, path: string): PropertyValue | null {
  const discrete = DISCRETE_DEFAULTS.get(path)
  if (discrete !== undefined) return discrete
  if (path.includes('.mod.')) return modifierDefault(layer, path)
  const [root, name, member, ...deeper] = path.split('.')
  if (root === 'transform') return transformDefault(comp, layer, name ?? '')
  if (root === 'effects') return effectDefault(layer, path)
  if (root !== 'props' || !member || deeper.length > 0) return null
  if (name === 'camera') {
    const property = new Map(Object.entries(defaultCameraProps(comp.width))).get(member)
    return layer.type === 'camera' && isAnimatedProperty(property) ? property.value : null
  }
  return MEMBER_DEFAULTS.get(member) ?? null
}

function modifierDefault(layer: Layer, path: string): number | null {
  const [basePath = '', setting = ''] = path.split('.mod.')
  const [modifierId, field = ''] = setting.split('.')
  const modifier = getPropertyAtPath(layer, basePath)?.modifiers?.find(({ id }) => id === modifierId)
  const defaults = modifier && MODIFIER_DEFAULTS[modifier.type]
  return defaults && Object.hasOwn(defaults, field) ? defaults[field]! : null
}

function transformDefault(comp: Composition, layer: Layer, name: string): PropertyValue | null {
  const center = { x: comp.width / 2, y: comp.height / 2 }
  const flat = defaultTransform(center)
  const zero = { x: 0, y: 0, z: 0 }
  const defaults = isLayer3D(layer)
    ? {
        position: layer.type === 'camera' ? defaultCameraTransform(comp).position.value : { ...center, z: 0 },
        scale: { x: 100, y: 100, z: 100 },
        anchor: zero,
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
