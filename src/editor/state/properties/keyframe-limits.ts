import { propertyRange } from '../../../document/effects/property-ranges.ts'
import { clampKeyframesToRange } from '../../../document/evaluation/keyframe-range-fit.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { isColor } from '../../../document/records/value-predicates.ts'
import { copyRecord } from '../working-copy.ts'

/** Keeps the curve of a property of a working copy within the property's limits. */
export function limitCurve(layer: Layer, path: string, property: AnimatedProperty): void {
  clampKeyframesToRange(property, propertyRange(layer, path))
}

/** The same for a list that shares its records with the document, which stay as they are. */
export function limitedKeyframes(layer: Layer, path: string, keyframes: Keyframe[]): Keyframe[] {
  const sample = keyframes[0]?.value
  const { min, max, integer } = propertyRange(layer, path)
  if (sample === undefined || (!isColor(sample) && min === undefined && max === undefined && !integer)) return keyframes
  const copy = { value: sample, keyframes: copyRecord(keyframes) }
  limitCurve(layer, path, copy)
  return copy.keyframes
}
