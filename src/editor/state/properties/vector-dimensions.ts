import { isVector, matchVectorDimension } from '../../../document/geometry/vectors.ts'
import type { Keyframe } from '../../../document/records/property-types.ts'
import type { PropertyValue, Vector } from '../../../document/records/value-types.ts'

/** A value for a property that holds `present`: vectors take the z from there, or lose their own. */
export function matchDimension<T extends PropertyValue>(value: T, present: PropertyValue): T {
  return isVector(value) && isVector(present) ? (matchVectorDimension(value, present) as T) : value
}

/** The same for a keyframe, whose tangents then stay level. */
export function matchKeyDimension(key: Keyframe, present: PropertyValue): Keyframe {
  if (!isVector(key.value) || !isVector(present)) return key
  const level: Vector = 'z' in present ? { x: 0, y: 0, z: 0 } : { x: 0, y: 0 }
  return {
    ...key,
    value: matchVectorDimension(key.value, present),
    ...(key.spatialIn && { spatialIn: matchVectorDimension(key.spatialIn, level) }),
    ...(key.spatialOut && { spatialOut: matchVectorDimension(key.spatialOut, level) }),
  }
}
