import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { defaultCameraZoom } from '../geometry/camera-projection.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { Vec2 } from '../records/value-types.ts'

/**
 * The camera through which the composition is seen; null means its own default camera. It spans the composition and the
 * moments beside it, at which an open shutter looks as well.
 */
export function activeCameraLayer(comp: Composition): Layer | null {
  let first: Layer | null = null
  for (const layer of comp.layers) {
    if (layer.props.type !== 'camera' || !layer.visible) continue
    if (layer.solo) return layer
    first ??= layer
  }
  return first
}

export function isOrthographicCamera(layer: Layer): boolean {
  return layer.props.type === 'camera' && layer.props.camera.projection === 'orthographic'
}

/** The focal length in pixels. */
export function cameraZoomAt(comp: Composition, layer: Layer, t: number, withModifiers = true): number {
  const zoom = layer.props.type === 'camera' ? layer.props.camera.zoom : undefined
  return cameraNumber(comp, layer, t, zoom, 'props.camera.zoom', withModifiers) ?? defaultCameraZoom(comp.width)
}

/** The width, in composition pixels, that an orthographic camera shows. */
export function cameraOrthoScaleAt(comp: Composition, layer: Layer, t: number, withModifiers = true): number {
  const scale = layer.props.type === 'camera' ? layer.props.camera.orthoScale : undefined
  return cameraNumber(comp, layer, t, scale, 'props.camera.orthoScale', withModifiers) ?? comp.width
}

/** Where in the composition the lens looks straight ahead. */
export function cameraLensCenterAt(comp: Composition, layer: Layer, t: number, withModifiers = true): Vec2 {
  const shift = layer.props.type === 'camera' ? layer.props.camera.lensShift : undefined
  const value = cameraValue(comp, layer, t, shift, 'props.camera.lensShift', withModifiers)
  return { x: comp.width / 2 + (value?.x ?? 0), y: comp.height / 2 + (value?.y ?? 0) }
}

function cameraNumber(
  comp: Composition,
  layer: Layer,
  t: number,
  property: AnimatedProperty<number> | undefined,
  path: string,
  withModifiers: boolean,
): number | null {
  const value = cameraValue(comp, layer, t, property, path, withModifiers)
  return value !== null && Number.isFinite(value) ? Math.max(1, value) : null
}

function cameraValue<Value extends number | Vec2>(
  comp: Composition,
  layer: Layer,
  t: number,
  property: AnimatedProperty<Value> | undefined,
  path: string,
  withModifiers: boolean,
): Value | null {
  if (!property) return null
  return withModifiers
    ? evaluateProperty(property, t, makeEvaluationContext(comp, layer, path))
    : interpolateKeyframes(property, t)
}
