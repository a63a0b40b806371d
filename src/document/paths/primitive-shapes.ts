import type { ShapeKind } from '../records/layer-types.ts'
import type { PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { cornerVertex } from './path-model.ts'

interface PrimitiveShapeOptions {
  points?: number
  /** Of a star: the inner radius as a fraction of the outer one. */
  innerRatio?: number
  phaseDeg?: number
}

/** Handle length of a quarter circle of radius 1. */
const QUARTER_ARC_HANDLE = 0.5522847498307936

/**
 * The closed outline of a shape, clockwise on screen. A rectangle is its four corners, from the top left one; the
 * others start at the top.
 */
export function primitiveShapePath(
  kind: Exclude<ShapeKind, 'path'>,
  center: Vec2,
  size: Vec2,
  options: PrimitiveShapeOptions = {},
): PathValue {
  if (kind === 'rectangle') return { closed: true, vertices: rectangleVertices(center, size) }
  if (kind === 'ellipse') return { closed: true, vertices: ellipseVertices(center, size) }
  return { closed: true, vertices: polygonVertices(center, size, options, kind === 'star') }
}

function rectangleVertices({ x, y }: Vec2, size: Vec2): PathVertex[] {
  const halfWidth = size.x / 2
  const halfHeight = size.y / 2
  return [
    cornerVertex(x - halfWidth, y - halfHeight),
    cornerVertex(x + halfWidth, y - halfHeight),
    cornerVertex(x + halfWidth, y + halfHeight),
    cornerVertex(x - halfWidth, y + halfHeight),
  ]
}

function ellipseVertices({ x, y }: Vec2, size: Vec2): PathVertex[] {
  const radiusX = size.x / 2
  const radiusY = size.y / 2
  const directions = [
    [0, -1],
    [1, 0],
    [0, 1],
    [-1, 0],
  ] as const
  return directions.map(([dx, dy]) => {
    // The direction of travel is a quarter turn ahead of the radius.
    const out = { x: -dy * radiusX * QUARTER_ARC_HANDLE, y: dx * radiusY * QUARTER_ARC_HANDLE }
    return { p: { x: x + dx * radiusX, y: y + dy * radiusY }, in: { x: -out.x, y: -out.y }, out }
  })
}

function polygonVertices(center: Vec2, size: Vec2, options: PrimitiveShapeOptions, isStar: boolean): PathVertex[] {
  const count = Math.max(3, Math.round(options.points ?? 5))
  const radius = Math.min(size.x, size.y) / 2
  const innerRadius = radius * Math.min(0.95, Math.max(0.05, options.innerRatio ?? 0.5))
  const start = (((options.phaseDeg ?? 0) - 90) * Math.PI) / 180
  const step = (2 * Math.PI) / count
  const vertices: PathVertex[] = []
  const add = (angle: number, distance: number) =>
    vertices.push(cornerVertex(center.x + Math.cos(angle) * distance, center.y + Math.sin(angle) * distance))
  for (let k = 0; k < count; k++) {
    add(start + k * step, radius)
    if (isStar) add(start + (k + 0.5) * step, innerRadius)
  }
  return vertices
}
