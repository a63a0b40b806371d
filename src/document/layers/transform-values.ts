import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { interpolateKeyframesForPath } from '../evaluation/keyframe-interpolation.ts'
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
  if (!throughEvaluation || !property.modifiers?.length) return interpolateKeyframesForPath(property, t, path)
  return evaluateProperty(property, t, makeEvaluationContext(comp, layer, path))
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
