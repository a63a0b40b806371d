import { clipPolygon } from '../../../../document/geometry/clip-polygon.ts'
import {
  dot,
  IDENTITY_MAT4,
  invertMat4,
  transformPoint3,
  transformVector3,
} from '../../../../document/geometry/matrix-math.ts'
import type { CameraView } from '../../../../document/records/geometry-types.ts'
import type { Vec3 } from '../../../../document/records/value-types.ts'
import {
  doIntersect,
  type PlacedPolygon,
  type Polygon,
} from '../../../../render/compositor/space-3d/space-partition.ts'

// Everything is painted over what lies farther away, so that soft edges and glass show it, whatever their shape.

/** Pixels. Points this near to a plane lie in it. */
const IN_PLANE = 0.001

/** The polygons in parts that no longer cut through each other; most stay whole. */
export function cutWhereCrossing(polygons: readonly PlacedPolygon[]): Polygon[][] {
  const crossing = polygons.map((): PlacedPolygon[] => [])
  for (const [index, polygon] of polygons.entries()) {
    for (let above = index + 1; above < polygons.length; above++) {
      if (!doIntersect(polygon, polygons[above]!)) continue
      crossing[index]!.push(polygons[above]!)
      crossing[above]!.push(polygon)
    }
  }
  return polygons.map(({ points, plane }, index) =>
    crossing[index]!.reduce<Polygon[]>(
      (parts, other) =>
        parts.flatMap((part) => (doIntersect({ points: part, plane }, other) ? halvesOf(part, other) : [part])),
      [points],
    ),
  )
}

function halvesOf(polygon: Polygon, { plane }: PlacedPolygon): Polygon[] {
  const distance = (point: Vec3) => dot(plane.normal!, point) - plane.offset
  return [clipPolygon(polygon, distance), clipPolygon(polygon, (point) => -distance(point))]
}

/** Where all points of a polygon lie, seen from the eye: 1 before a plane, -1 behind it, 0 in it, null on both sides. */
function sideOf({ points }: PlacedPolygon, { plane }: PlacedPolygon, eye: Vec3): 1 | -1 | 0 | null {
  const { normal, offset } = plane
  if (!normal) return 0
  const eyeSide = dot(normal, eye) < offset ? -1 : 1
  let [isBefore, isBehind] = [false, false]
  for (const point of points) {
    const distance = (dot(normal, point) - offset) * eyeSide
    if (distance > IN_PLANE) isBefore = true
    else if (distance < -IN_PLANE) isBehind = true
  }
  if (isBefore && isBehind) return null
  return isBefore ? 1 : isBehind ? -1 : 0
}

/** The upright box that a polygon fills on the screen, at a zoom of 1. */
type ScreenBox = readonly [left: number, top: number, right: number, bottom: number]
const EVERYWHERE: ScreenBox = [-Infinity, -Infinity, Infinity, Infinity]

function screenBoxOf(points: Polygon, { view, near }: CameraView): ScreenBox {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const point of points) {
    const { x, y, z } = transformPoint3(view, point)
    if (z < near) return EVERYWHERE
    left = Math.min(left, x / z)
    right = Math.max(right, x / z)
    top = Math.min(top, y / z)
    bottom = Math.max(bottom, y / z)
  }
  return [left, top, right, bottom]
}

const doOverlap = (a: ScreenBox, b: ScreenBox) => a[0] < b[2] && b[0] < a[2] && a[1] < b[3] && b[1] < a[3]

/**
 * From the farthest to the nearest, for polygons that don't cut through each other. Those in one plane keep their
 * order.
 */
export function fromFarToNear<Placed extends PlacedPolygon>(polygons: readonly Placed[], cam: CameraView): Placed[] {
  const fromView = invertMat4(cam.view) ?? IDENTITY_MAT4
  const eye = transformPoint3(fromView, { x: 0, y: 0, z: 0 })
  const boxes = polygons.map(({ points }) => screenBoxOf(points, cam))

  /** Of a polygon's plane, in the middle of where its box meets another one. */
  function depthAt({ plane: { normal, offset } }: PlacedPolygon, a: ScreenBox, b: ScreenBox): number {
    const x = (Math.max(a[0], b[0]) + Math.min(a[2], b[2])) / 2
    const y = (Math.max(a[1], b[1]) + Math.min(a[3], b[3])) / 2
    return (offset - dot(normal!, eye)) / dot(normal!, transformVector3(fromView, { x, y, z: 1 }))
  }
  function isUnder(index: number, otherIndex: number): boolean {
    const [box, otherBox] = [boxes[index]!, boxes[otherIndex]!]
    if (index === otherIndex || !doOverlap(box, otherBox)) return false
    const [polygon, other] = [polygons[index]!, polygons[otherIndex]!]
    const side = sideOf(other, polygon, eye) ?? -(sideOf(polygon, other, eye) ?? NaN)
    if (Number.isNaN(side)) return depthAt(polygon, box, otherBox) > depthAt(other, box, otherBox)
    return side === 0 ? index < otherIndex : side > 0
  }

  const sorted: Placed[] = []
  const seen = new Set<number>()
  function add(index: number) {
    if (seen.has(index)) return
    seen.add(index)
    for (let other = 0; other < polygons.length; other++) if (isUnder(other, index)) add(other)
    sorted.push(polygons[index]!)
  }
  for (let index = 0; index < polygons.length; index++) add(index)
  return sorted
}
