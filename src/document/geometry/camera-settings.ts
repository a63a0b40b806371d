/*
 * Picks the layer that acts as a composition's camera and reads its zoom and orthographic width at
 * a given time. Both readers share one helper, which evaluates the property with its modifiers or
 * from keyframes alone and gives null when there is no usable number. Each reader then falls back
 * on a default based on the composition's width, so a layer that isn't a camera still yields a
 * number.
 */
import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import { defaultCameraZoom } from './camera-projection.ts'
import { isLayerActiveAt } from './draw-rules.ts'

/** The camera through which the composition is seen; null means its own default camera. */
export function activeCameraLayer(comp: Composition, t: number): Layer | null {
  let first: Layer | null = null
  for (const layer of comp.layers) {
    if (layer.props.type !== 'camera' || !layer.visible || !isLayerActiveAt(layer, t)) continue
    // A solo camera wins at once, even when an earlier one is already held in `first`.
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

function cameraNumber(
  comp: Composition,
  layer: Layer,
  t: number,
  property: AnimatedProperty<number> | undefined,
  path: string,
  withModifiers: boolean,
): number | null {
  if (!property) return null
  const value = withModifiers
    ? evaluateProperty(property, t, makeEvaluationContext(comp, layer, path))
    : interpolateKeyframes(property, t)
  // The floor of 1 matters because projection divides by these numbers: 0.2 and -5 both become 1.
  // NaN and infinities count as missing.
  return Number.isFinite(value) ? Math.max(1, value) : null
}
