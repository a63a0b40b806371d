import { isSameValue } from '../../../base/same-value.ts'
import { interpolateSegment } from '../../../document/evaluation/keyframe-interpolation.ts'
import { hasSpatialTangent, isSpatialSegment } from '../../../document/evaluation/spatial-curve.ts'
import { applyAffine2D, IDENTITY_AFFINE } from '../../../document/geometry/affine-2d.ts'
import { addVectors } from '../../../document/geometry/vectors.ts'
import { isWayTimed, motionPathSegments3D } from '../../../document/layers/motion-paths.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Vec2, Vector } from '../../../document/records/value-types.ts'
import { isNearPlayhead, pathWindow, type PathEntry, type PositionKey } from './path-entries.ts'

/** In composition pixels. */
const TOLERANCE = 0.5
const MIN_STEPS = 8
const MAX_STEPS = 256

export type TangentSide = 'in' | 'out'

interface PathHandle {
  key: PositionKey
  side: TangentSide
  end: Vec2
  /** From the key to the end, as far as it is in front of the camera. */
  line: readonly Vec2[]
}

/** What is drawn of a layer's way, in composition pixels. */
export interface PathGeometry {
  /** Lines through points. */
  runs: readonly (readonly Vec2[])[]
  /** Where the layer is at each frame between two keys. */
  dots: readonly Vec2[]
  keys: readonly PositionKey[]
  /** Where each of `keys` is. */
  places: readonly Vec2[]
  handles: readonly PathHandle[]
}

/** A stretch of a layer's way. */
export interface ShownPath {
  entry: PathEntry
  geometry: PathGeometry
}

/** Ways are made in stretches of this many keys, so that moving one key costs little in a baked layer. */
const STRETCH_KEYS = 32

interface Stretch {
  /** After the first stretch they begin with the last key of the one before, which shows it. */
  keys: readonly PositionKey[]
  /** The part of their time that is near the playhead. */
  from: number
  to: number
  geometry: PathGeometry
}

interface KnownWay {
  /** All that the stretches depend on besides their keys and the playhead. */
  view: unknown
  stretches: Stretch[]
}

/** Keeps the geometry of each stretch while its keys, its space and the part of it near the playhead stay the same. */
export class PathGeometries {
  #known = new Map<string, KnownWay>()

  /** `scale` is in screen pixels per composition pixel. */
  of(entries: readonly PathEntry[], playhead: number, fps: number, scale: number): ShownPath[] {
    const before = this.#known
    this.#known = new Map()
    return entries.flatMap((entry) => {
      const view = [entry.space, fps, scale]
      const known = before.get(entry.layer.id)
      const stretches = stretchesOf(
        entry,
        known && isSameValue(known.view, view) ? known.stretches : [],
        playhead,
        fps,
        scale,
      )
      this.#known.set(entry.layer.id, { view, stretches })
      return stretches.map(({ geometry }) => ({ entry, geometry }))
    })
  }
}

function stretchesOf(
  entry: PathEntry,
  known: readonly Stretch[],
  playhead: number,
  fps: number,
  scale: number,
): Stretch[] {
  const { winStart, winEnd } = pathWindow(playhead)
  const { keys: all, space } = entry
  return Array.from({ length: Math.ceil(all.length / STRETCH_KEYS) }, (_, index) => {
    const [start, end] = [Math.max(0, index * STRETCH_KEYS - 1), Math.min(all.length, (index + 1) * STRETCH_KEYS)]
    const [first, last] = [all[start]!.time, all[end - 1]!.time]
    const [from, to] =
      last < winStart || first > winEnd ? [Infinity, Infinity] : [Math.max(winStart, first), Math.min(winEnd, last)]
    const kept = known[index]
    const isKept = kept?.from === from && kept.to === to && kept.keys.length === end - start
    if (isKept && kept.keys.every((key, place) => key === all[start + place])) return kept
    const keys = all.slice(start, end)
    const firstShown = Math.min(index, 1)
    const geometry = space.frame
      ? projectedGeometry({ ...entry, keys }, firstShown, playhead, fps)
      : flatGeometry(space.parent, keys, firstShown, playhead, fps, scale)
    return { keys, from, to, geometry }
  })
}

function projectedGeometry(
  { layer, keys, space }: PathEntry,
  firstShown: number,
  playhead: number,
  fps: number,
): PathGeometry {
  const window = { ...pathWindow(playhead), fps, tolerance: TOLERANCE }
  const { runs, dots, keys: projected } = motionPathSegments3D(space.frame!, keys, window)
  const shown = { keys: [] as PositionKey[], places: [] as Vec2[], handles: [] as PathHandle[] }
  keys.forEach((key, index) => {
    const found = projected[index]
    if (index < firstShown || !found?.point) return
    shown.keys.push(key)
    shown.places.push(found.point)
    for (const side of ['in', 'out'] as const) {
      const { end = null, line = null } = found[side] ?? {}
      if (end) shown.handles.push({ key, side, end, line: line ?? [] })
    }
  })
  return { runs, dots: layer.type === 'camera' ? [] : dots, ...shown }
}

function flatGeometry(
  parent: Affine2D,
  keys: readonly PositionKey[],
  firstShown: number,
  playhead: number,
  fps: number,
  scale: number,
): PathGeometry {
  // Without a parent the values serve as they are, which spares a point for each of very many keys.
  const place: Place = isSameValue(parent, IDENTITY_AFFINE) ? (value) => value : (value) => applyAffine2D(parent, value)
  const runs: Vec2[][] = []
  const dots: Vec2[] = []
  const shown = { keys: [] as PositionKey[], places: [] as Vec2[], handles: [] as PathHandle[] }
  /** The line that ends at the last key. */
  let run: Vec2[] | null = null
  for (let index = 0; index < keys.length; index++) {
    const key = keys[index]!
    const at = place(key.value)
    if (index >= firstShown && isNearPlayhead(key, playhead)) {
      shown.keys.push(key)
      shown.places.push(at)
      if (hasSpatialTangent(key.spatialIn)) shown.handles.push(flatHandle(key, 'in', key.spatialIn, place))
      if (hasSpatialTangent(key.spatialOut)) shown.handles.push(flatHandle(key, 'out', key.spatialOut, place))
    }
    const left = index > 0 ? keys[index - 1] : undefined
    const part = left && partInWindow(left, key, playhead)
    if (part) {
      if (!run) runs.push((run = [place(interpolateSegment(left, key, part.from) as Vector)]))
      if (!part.isWhole || isWayTimed(left, key)) addTimedSegment(run, left, key, part, fps, place)
      else if (isSpatialSegment(left, key)) addCurve(run, left, key, place, scale)
      else run.push(at)
      addFrameDots(dots, left, key, part, fps, place)
    }
    if (part?.to !== 1) run = null
  }
  return { runs, dots, ...shown }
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

/** In steps that stay within a quarter of a screen pixel of the curve. */
function addCurve(run: Vec2[], left: PositionKey, right: PositionKey, place: Place, scale: number) {
  const leaving = left.spatialOut ? addVectors(left.value, left.spatialOut) : left.value
  const arriving = right.spatialIn ? addVectors(right.value, right.spatialIn) : right.value
  const [a, b, c, d] = [place(left.value), place(leaving), place(arriving), place(right.value)]
  const bend = (p: Vec2, q: Vec2, r: Vec2) => Math.hypot(p.x - 2 * q.x + r.x, p.y - 2 * q.y + r.y)
  const steps = Math.min(MAX_STEPS, Math.ceil(Math.sqrt(3 * scale * Math.max(bend(a, b, c), bend(b, c, d)))))
  for (let step = 1; step < steps; step++) {
    const [t, u] = [step / steps, 1 - step / steps]
    const along = (axis: 'x' | 'y') => u * u * (u * a[axis] + 3 * t * b[axis]) + t * t * (3 * u * c[axis] + t * d[axis])
    run.push({ x: along('x'), y: along('y') })
  }
  run.push(d)
}

/** Through where the layer is from frame to frame. */
function addTimedSegment(
  run: Vec2[],
  left: PositionKey,
  right: PositionKey,
  part: SegmentPart,
  fps: number,
  place: Place,
) {
  const share = part.to - part.from
  const frames = Math.max(1, Math.round((right.time - left.time) * share * fps))
  const steps = frames * Math.ceil(MIN_STEPS / frames)
  for (let step = 1; step <= steps; step++) {
    run.push(place(interpolateSegment(left, right, part.from + (share * step) / steps) as Vector))
  }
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

function flatHandle(key: PositionKey, side: TangentSide, tangent: Vector, place: Place): PathHandle {
  const end = place(addVectors(key.value, tangent))
  return { key, side, end, line: [place(key.value), end] }
}
