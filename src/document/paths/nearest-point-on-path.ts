import { contourCubics, cubicPoint } from './bezier.ts'
import { listContours } from './path-model.ts'
import type { PathValue, Vec2 } from '../records/value-types.ts'

interface NearestCurvePoint {
  /** From 0 to 1. Ends are met within about 1e-5 only: take what is so near as the end itself. */
  t: number
  point: Vec2
  distance: number
}

export interface NearestPathPoint extends NearestCurvePoint {
  /** Counted over all contours. */
  segment: number
}

const SAMPLES = 32
const REFINEMENTS = 18

/** Where a curve comes closest to a point. Of two approaches within a 32nd of the curve, it may find the farther. */
export function nearestCurveParam(curve: (t: number) => Vec2, point: Vec2): NearestCurvePoint {
  const squared = (t: number) => {
    const { x, y } = curve(t)
    return (x - point.x) ** 2 + (y - point.y) ** 2
  }
  let nearest = 0
  let smallest = Infinity
  for (let i = 0; i <= SAMPLES; i++) {
    const distance = squared(i / SAMPLES)
    if (distance >= smallest) continue
    smallest = distance
    nearest = i
  }
  let low = Math.max(0, (nearest - 1) / SAMPLES)
  let high = Math.min(1, (nearest + 1) / SAMPLES)
  for (let i = 0; i < REFINEMENTS; i++) {
    const third = (high - low) / 3
    if (squared(low + third) < squared(high - third)) high -= third
    else low += third
  }
  const t = (low + high) / 2
  return { t, point: curve(t), distance: Math.sqrt(squared(t)) }
}

/** Null for a path without segments. */
export function nearestPointOnPath(path: PathValue, point: Vec2): NearestPathPoint | null {
  let nearest: NearestPathPoint | null = null
  for (const [segment, cubic] of listContours(path).flatMap(contourCubics).entries()) {
    const found = nearestCurveParam((t) => cubicPoint(cubic, t), point)
    if (!nearest || found.distance < nearest.distance) nearest = { ...found, segment }
  }
  return nearest
}
