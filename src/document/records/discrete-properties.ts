import { LAYER_PROPERTIES } from './layer-properties.ts'
import type { Discrete, Layer, ShapeProps, StrokeCap, StrokeJoin } from './layer-types.ts'
import type { AnimatedProperty, Keyframe } from './property-types.ts'
import { hasReached } from './time-reached.ts'
import { shapePropsOf } from './value-predicates.ts'
import type { PropertyValue } from './value-types.ts'

/** The layer paths whose values step from key to key and are stored plain until they are keyed. */
export const DISCRETE_PROPERTY_PATHS: readonly string[] = LAYER_PROPERTIES.flatMap(({ path, isStepped }) =>
  isStepped ? [path] : [],
)

export function isAnimatedProperty(value: unknown): value is AnimatedProperty {
  return typeof value === 'object' && value !== null && 'keyframes' in value
}

/** The value without interpolation or modifiers: that of the last key at or before the time. */
export function heldValueAt<T extends PropertyValue>(value: Discrete<T>, time: number): T {
  if (!isAnimatedProperty(value)) return value
  const { keyframes } = value as AnimatedProperty<T>
  const held = keyframes.findLast((key) => hasReached(time, key.time)) ?? keyframes[0]
  return held ? held.value : (value.value as T)
}

const OPTICAL_FLOW_PREFIX = 'props.video.opticalFlow.'

/** A plain value as a property of its own; an animated one is itself. */
function asHeldProperty<T extends PropertyValue>(value: Discrete<T>): AnimatedProperty {
  return isAnimatedProperty(value) ? value : { value: value as T, keyframes: [], holdOnly: true }
}

function opticalFlowSwitch(layer: Layer, name: string): AnimatedProperty | undefined {
  const flow = layer.props.type === 'video' ? layer.props.video.opticalFlow : undefined
  return name === 'enabled' || name === 'engine' || name === 'motionBlur' || name === 'blurQuality'
    ? flow?.[name]
    : undefined
}

function joinForCap(cap: StrokeCap | undefined): StrokeJoin {
  return cap === undefined || cap === 'round' ? 'round' : 'miter'
}

/** What a shape's discrete member is when it isn't stored; undefined for members that the layer doesn't have. */
function shapeMember(layer: Layer, shape: ShapeProps, path: string): Discrete<PropertyValue> | undefined {
  switch (path) {
    case 'props.shape.strokeCap':
      return shape.strokeCap ?? 'round'
    case 'props.shape.strokeJoin':
      return (
        shape.strokeJoin ?? joinForCap(isAnimatedProperty(shape.strokeCap) ? shape.strokeCap.value : shape.strokeCap)
      )
    case 'props.shape.closed':
      return layer.props.type === 'connector' ? (shape.closed ?? false) : undefined
    case 'props.shape.respectArrays':
      return layer.props.type === 'convexHull' ? (shape.respectArrays ?? false) : undefined
    case 'props.shape.strokePosition':
      return shape.strokePosition ?? 'center'
    case 'props.shape.fillOverStroke':
      return shape.fillOverStroke ?? false
    default:
      return undefined
  }
}

/**
 * A discrete setting as a property, whether it is stored plain, keyed or not at all. Changing a property made from
 * a plain value doesn't change the layer; `setDiscreteProperty` does.
 */
export function discretePropertyAt(layer: Layer, path: string): AnimatedProperty | undefined {
  if (path === 'blendMode') return asHeldProperty(layer.blendMode)
  if (path.startsWith(OPTICAL_FLOW_PREFIX)) return opticalFlowSwitch(layer, path.slice(OPTICAL_FLOW_PREFIX.length))
  const shape = shapePropsOf(layer)
  const value = shape && shapeMember(layer, shape, path)
  return value === undefined || value === null ? undefined : asHeldProperty(value)
}

const INTERPOLATION_MEMBERS = [
  'inHandle',
  'outHandle',
  'handleMode',
  'channelHandles',
  'channelHandleModes',
  'customEase',
  'spatialIn',
  'spatialOut',
] as const satisfies (keyof Keyframe)[]

/** Changes the property in place into one that steps from key to key. */
export function makeHoldOnly(property: AnimatedProperty): void {
  property.holdOnly = true
  for (const key of property.keyframes) {
    key.easing = 'hold'
    for (const member of INTERPOLATION_MEMBERS) delete key[member]
  }
}

/** Stores a discrete setting as a property, ready to be keyed, in a layer that may be changed. */
export function setDiscreteProperty(layer: Layer, path: string): AnimatedProperty | undefined {
  const property = discretePropertyAt(layer, path)
  if (!property) return undefined
  makeHoldOnly(property)
  const shape = shapePropsOf(layer)
  if (path === 'blendMode') {
    layer.blendMode = property as AnimatedProperty<never>
  } else if (shape && path.startsWith('props.shape.')) {
    // Written down first, so that the joins don't follow the caps from key to key.
    if (path === 'props.shape.strokeCap') shape.strokeJoin ??= joinForCap(heldValueAt(property, 0) as StrokeCap)
    Object.assign(shape, { [path.slice('props.shape.'.length)]: property })
  }
  return property
}
