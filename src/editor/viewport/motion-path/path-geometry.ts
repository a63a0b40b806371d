import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/geometry/geometry-types.ts'
import { motionPathSegments3D } from '../../../document/geometry/motion-paths.ts'
import { addVectors } from '../../../document/geometry/vectors.ts'
import { interpolateSegment } from '../../../document/evaluation/keyframe-interpolation.ts'
import { hasSpatialTangent, isSpatialSegment } from '../../../document/evaluation/spatial-curve.ts'
import type { Vec2, Vector } from '../../../document/records/value-types.ts'
import { isNearPlayhead, pathWindow, type PathEntry, type PositionKey } from './path-entries.ts'

/** In composition pixels. */
const TOLERANCE = 0.5
const MIN_STEPS = 8

export type TangentSide = 'in' | 'out'

export interface PathKey {
  key: PositionKey
  at: Vec2
  handles: { side: TangentSide; end: Vec2; d: string }[]
}

/** What is drawn of a layer's way, in composition pixels. */
export interface PathGeometry {
  /** As the data of an SVG path. */
  d: string
  /** Where the layer is at each frame between two keys. */
  dots: readonly Vec2[]
  keys: PathKey[]
}

export function pathGeometry(entry: PathEntry, playhead: number, fps: number): PathGeometry {
  const { space, keys } = entry
  return space.frame ? projectedGeometry(entry, playhead, fps) : flatGeometry(space.parent, keys, playhead, fps)
}

const pair = ({ x, y }: Vec2) => `${x} ${y}`
const lineThrough = (points: readonly Vec2[]) => (points.length ? `M${points.map(pair).join('L')}` : '')

function projectedGeometry({ layer, keys, space }: PathEntry, playhead: number, fps: number): PathGeometry {
  const window = { ...pathWindow(playhead), fps, tolerance: TOLERANCE }
  const { runs, dots, keys: shown } = motionPathSegments3D(space.frame!, keys, window)
  return {
    d: runs.map(lineThrough).join(''),
    dots: layer.type === 'camera' ? [] : dots,
    keys: shown.flatMap((shownKey, index) => {
      if (!shownKey?.point) return []
      const handles = (['in', 'out'] as const).flatMap((side) => {
        const { end = null, line = null } = shownKey[side] ?? {}
        return end ? [{ side, end, d: lineThrough(line ?? []) }] : []
      })
      return [{ key: keys[index]!, at: shownKey.point, handles }]
    }),
  }
}

function flatGeometry(parent: Affine2D, keys: readonly PositionKey[], playhead: number, fps: number): PathGeometry {
  const place = (value: Vector) => applyAffine2D(parent, value)
  const dots: Vec2[] = []
  let d = ''
  /** Whether the path drawn so far ends at the key in hand. */
  let isPenDown = false
  for (let index = 1; index < keys.length; index++) {
    const [left, right] = [keys[index - 1]!, keys[index]!]
    const part = partInWindow(left, right, playhead)
    if (part) {
      const start = isPenDown ? '' : `M${pair(place(interpolateSegment(left, right, part.from) as Vector))}`
      d += start + (part.isWhole ? wholeSegment(left, right, place) : cutSegment(left, right, part, fps, place))
      addFrameDots(dots, left, right, part, fps, place)
    }
    isPenDown = part?.to === 1
  }
  const shown = keys.filter((key) => isNearPlayhead(key, playhead))
  return { d, dots, keys: shown.map((key) => flatKey(key, place)) }
}

interface SegmentPart {
  from: number
  to: number
  isWhole: boolean
}

/** In fractions of the time between the keys; null when there's none or nothing of it near the playhead. */
function partInWindow(left: PositionKey, right: PositionKey, playhead: number): SegmentPart | null {
  const { winStart, winEnd } = pathWindow(playhead)
  const duration = right.time - left.time
  if (duration <= 0 || left.time >= winEnd || right.time <= winStart) return null
  const from = Math.max(0, (winStart - left.time) / duration)
  const to = Math.min(1, (winEnd - left.time) / duration)
  return { from, to, isWhole: from === 0 && to === 1 }
}

type Place = (value: Vector) => Vec2

function wholeSegment(left: PositionKey, right: PositionKey, place: Place): string {
  if (!isSpatialSegment(left, right)) return `L${pair(place(right.value))}`
  const leaving = left.spatialOut ? addVectors(left.value, left.spatialOut) : left.value
  const arriving = right.spatialIn ? addVectors(right.value, right.spatialIn) : right.value
  return `C${[leaving, arriving, right.value].map((value) => pair(place(value))).join(' ')}`
}

function cutSegment(left: PositionKey, right: PositionKey, part: SegmentPart, fps: number, place: Place): string {
  const share = part.to - part.from
  const steps = Math.max(MIN_STEPS, Math.round((right.time - left.time) * share * fps))
  let d = ''
  for (let step = 1; step <= steps; step++) {
    d += `L${pair(place(interpolateSegment(left, right, part.from + (share * step) / steps) as Vector))}`
  }
  return d
}

function addFrameDots(
  dots: Vec2[],
  left: PositionKey,
  right: PositionKey,
  { from, to }: SegmentPart,
  fps: number,
  place: Place,
) {
  const count = Math.round((right.time - left.time) * fps)
  const last = Math.min(count - 1, Math.floor(to * count))
  for (let k = Math.max(1, Math.ceil(from * count)); k <= last; k++) {
    dots.push(place(interpolateSegment(left, right, k / count) as Vector))
  }
}

function flatKey(key: PositionKey, place: Place): PathKey {
  const at = place(key.value)
  const handles = (
    [
      ['in', key.spatialIn],
      ['out', key.spatialOut],
    ] as const
  ).flatMap(([side, tangent]) => {
    if (!hasSpatialTangent(tangent)) return []
    const end = place(addVectors(key.value, tangent))
    return [{ side, end, d: lineThrough([at, end]) }]
  })
  return { key, at, handles }
}
