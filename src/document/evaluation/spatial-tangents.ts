import { scaleVector, vectorLength, vectorZ } from '../geometry/vectors.ts'
import type { Keyframe } from '../records/property-types.ts'
import type { Vec3, Vector } from '../records/value-types.ts'
import { hasSpatialTangent } from './spatial-curve.ts'

/** Whether the way turns sharply at a key: its tangents don't lie opposite each other. */
export function isSpatialCornerKey({ spatialIn, spatialOut }: Keyframe): boolean {
  if (!hasSpatialTangent(spatialIn) || !hasSpatialTangent(spatialOut)) return true
  const dot = spatialIn.x * spatialOut.x + spatialIn.y * spatialOut.y + vectorZ(spatialIn) * vectorZ(spatialOut)
  return dot / (vectorLength(spatialIn) * vectorLength(spatialOut)) > -0.999
}

/** The tangent that leads smoothly through a key on the way between its neighbours. */
export function autoSpatialTangent(keyframes: readonly Keyframe<Vector>[], index: number, fallbackX: number): Vec3 {
  if (keyframes.length < 2) return { x: fallbackX, y: 0, z: 0 }
  const before = keyframes[Math.max(0, index - 1)]!.value
  const after = keyframes[Math.min(keyframes.length - 1, index + 1)]!.value
  const isEnd = index === 0 || index === keyframes.length - 1
  const share = isEnd ? 3 : 6
  return {
    x: (after.x - before.x) / share,
    y: (after.y - before.y) / share,
    z: (vectorZ(after) - vectorZ(before)) / share,
  }
}

/** Opposite to one tangent, as long as the other; null when either has no length. */
export function mirroredTangent(other: Vector, target: Vector | undefined): Vector | null {
  const length = vectorLength(other)
  const targetLength = target ? vectorLength(target) : 0
  if (length <= 1e-6 || targetLength <= 1e-6) return null
  return scaleVector(other, -targetLength / length)
}
