import { arrivingHandle, leavingHandle } from '../evaluation/ease-curve.ts'
import { interpolateSegment } from '../evaluation/keyframe-interpolation.ts'
import { hasSpatialTangent } from '../evaluation/spatial-curve.ts'
import type { ProjectedPoint } from '../geometry/camera-projection.ts'
import { addVectors, vectorZ } from '../geometry/vectors.ts'
import { projectPolyline3D } from '../paths/projected-paths.ts'
import type { CameraView } from '../records/geometry-types.ts'
import type { Keyframe } from '../records/property-types.ts'
import type { Vec2, Vec3, Vector } from '../records/value-types.ts'
import { projectValuePoint, valueInView, type ViewFrame } from './view-frames.ts'

type PositionKey = Keyframe<Vector>

interface MotionPathWindow {
  winStart: number
  winEnd: number
  fps: number
  /** How far the drawn lines may stray from the curve, in composition pixels. */
  tolerance: number
}

interface TangentHandle {
  end: ProjectedPoint | null
  line: Vec2[] | null
}

interface MotionPathKey {
  point: ProjectedPoint | null
  in: TangentHandle | null
  out: TangentHandle | null
}

interface MotionPathGeometry {
  runs: Vec2[][]
  /** One for each whole frame between two keys. */
  dots: ProjectedPoint[]
  /** For each key; null outside the window. */
  keys: (MotionPathKey | null)[]
}

/** Whether their timing takes a layer off the plain way between two keys: by curves of single axes, or beyond an end. */
export function isWayTimed(left: PositionKey, right: PositionKey): boolean {
  if (left.easing === 'hold') return false
  if (left.channelHandles || right.channelHandles) return true
  return [leavingHandle(left), arrivingHandle(right)].some(({ y }) => y < 0 || y > 1)
}

/** The way that keyed positions take across the screen, within a window of time. */
export function motionPathSegments3D(
  frame: ViewFrame,
  keyframes: readonly PositionKey[],
  window: MotionPathWindow,
): MotionPathGeometry {
  const { winStart, winEnd, tolerance } = window
  const runs: Vec2[][] = []
  const dots: ProjectedPoint[] = []
  for (let i = 1; i < keyframes.length; i++) {
    const left = keyframes[i - 1]!
    const right = keyframes[i]!
    const duration = right.time - left.time
    const start = Math.max(left.time, winStart)
    const end = Math.min(right.time, winEnd)
    if (duration <= 0 || end <= start) continue
    const isTimed = isWayTimed(left, right) || start > left.time + 1e-9 || end < right.time - 1e-9
    runs.push(
      ...(isTimed
        ? projectCurve(
            frame,
            (u) => interpolateSegment(left, right, u) as Vector,
            (start - left.time) / duration,
            (end - left.time) / duration,
            tolerance,
          )
        : projectCurve(frame, wholeSegmentCurve(left, right), 0, 1, tolerance)),
    )
    addFrameDots(dots, frame, left, right, window)
  }
  const keys = keyframes.map((key) => (key.time >= winStart && key.time <= winEnd ? keyGeometry(frame, key) : null))
  return { runs, dots, keys }
}

function addFrameDots(
  dots: ProjectedPoint[],
  frame: ViewFrame,
  left: PositionKey,
  right: PositionKey,
  { winStart, winEnd, fps }: MotionPathWindow,
) {
  const duration = right.time - left.time
  const count = Math.round(duration * fps)
  // Only those in the window are made, however long the segment is.
  const first = Math.max(1, Math.floor(((winStart - left.time) / duration) * count))
  const last = Math.min(count - 1, Math.ceil(((winEnd - left.time) / duration) * count))
  for (let k = first; k <= last; k++) {
    const time = left.time + (k / count) * duration
    if (time < winStart || time > winEnd) continue
    const dot = projectValuePoint(frame, interpolateSegment(left, right, k / count) as Vector)
    if (dot) dots.push(dot)
  }
}

function keyGeometry(frame: ViewFrame, { value, spatialIn, spatialOut }: PositionKey): MotionPathKey {
  return {
    point: projectValuePoint(frame, value),
    in: tangentHandle(frame, value, spatialIn),
    out: tangentHandle(frame, value, spatialOut),
  }
}

function tangentHandle(frame: ViewFrame, value: Vector, tangent: Vector | undefined): TangentHandle | null {
  if (!tangent || !hasSpatialTangent(tangent)) return null
  const end = addVectors(value, tangent)
  const line = projectCurve(frame, straightLine(value, end), 0, 1, Infinity)
  return { end: projectValuePoint(frame, end), line: line[0] ?? null }
}

type Curve = (u: number) => Vector

function straightLine(from: Vector, to: Vector): Curve {
  const z = vectorZ(from)
  const depth = vectorZ(to) - z
  return (u) => ({ x: from.x + (to.x - from.x) * u, y: from.y + (to.y - from.y) * u, z: z + depth * u })
}

/** The segment's curve by its own parameter: without timing, where that doesn't change its shape. */
function wholeSegmentCurve(left: PositionKey, right: PositionKey): Curve {
  const { spatialOut } = left
  const { spatialIn } = right
  if (!hasSpatialTangent(spatialOut) && !hasSpatialTangent(spatialIn)) return straightLine(left.value, right.value)
  const a = left.value
  const b = spatialOut ? addVectors(a, spatialOut) : a
  const d = right.value
  const c = spatialIn ? addVectors(d, spatialIn) : d
  return (u) => {
    const s = 1 - u
    const [p, q, r, t] = [s * s * s, 3 * s * s * u, 3 * s * u * u, u * u * u]
    return {
      x: p * a.x + q * b.x + r * c.x + t * d.x,
      y: p * a.y + q * b.y + r * c.y + t * d.y,
      z: p * vectorZ(a) + q * vectorZ(b) + r * vectorZ(c) + t * vectorZ(d),
    }
  }
}

const MIN_SPLITS = 3
const MAX_SPLITS = 10

/** Draws a curve with as many lines as its bends on the screen need. */
function projectCurve(frame: ViewFrame, curve: Curve, from: number, to: number, tolerance: number): Vec2[][] {
  const { camera } = frame
  const viewAt = (u: number) => valueInView(frame, curve(u))
  const samples = [viewAt(from)]
  const subdivide = (a: number, viewA: Vec3, b: number, viewB: Vec3, splits: number) => {
    const middle = (a + b) / 2
    const viewMiddle = viewAt(middle)
    const isSplit = splits < MIN_SPLITS || (splits < MAX_SPLITS && isBent(camera, viewA, viewMiddle, viewB, tolerance))
    if (!isSplit) {
      samples.push(viewMiddle, viewB)
      return
    }
    subdivide(a, viewA, middle, viewMiddle, splits + 1)
    subdivide(middle, viewMiddle, b, viewB, splits + 1)
  }
  subdivide(from, samples[0]!, to, viewAt(to), 0)
  return projectPolyline3D(camera, samples, false)
}

/** Whether the middle strays from the straight line on the screen, or the near plane cuts the line. */
function isBent({ near, zoom }: CameraView, a: Vec3, middle: Vec3, b: Vec3, tolerance: number): boolean {
  const inFront = Number(a.z > near) + Number(middle.z > near) + Number(b.z > near)
  if (inFront < 3) return inFront > 0
  const x = zoom * (middle.x / middle.z - (a.x / a.z + b.x / b.z) / 2)
  const y = zoom * (middle.y / middle.z - (a.y / a.z + b.y / b.z) / 2)
  return Math.hypot(x, y) > tolerance
}
