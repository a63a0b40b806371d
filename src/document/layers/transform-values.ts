import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { interpolateKeyframesForPath } from '../evaluation/keyframe-interpolation.ts'
import { isPosed } from '../evaluation/modifiers/loop.ts'
import { timeOfSteps } from '../evaluation/open-shutter.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer, Transform } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'

/** The value of one member of a layer's transform; without evaluation, that of its keyframes alone. */
export function readTransform<T extends PropertyValue>(
  comp: Composition,
  layer: Layer,
  property: AnimatedProperty<T>,
  name: keyof Transform,
  t: number,
  throughEvaluation: boolean,
): T {
  if (property.keyframes.length === 0 && !property.modifiers?.length) return property.value
  const path = TRANSFORM_PATHS[name]
  // While the shutter is open, a pose is held, whatever else moves the layer.
  const frameTime = timeOfSteps(t)
  const time = frameTime !== t && isPosed(property) ? frameTime : t
  if (!throughEvaluation || !property.modifiers?.length) return interpolateKeyframesForPath(property, time, path)
  return evaluateProperty(property, time, makeEvaluationContext(comp, layer, path))
}

const TRANSFORM_PATHS: Readonly<Record<keyof Transform, string>> = {
  position: 'transform.position',
  scale: 'transform.scale',
  rotation: 'transform.rotation',
  opacity: 'transform.opacity',
  anchor: 'transform.anchor',
  orientation: 'transform.orientation',
  xRotation: 'transform.xRotation',
  yRotation: 'transform.yRotation',
}
