import type { EvaluatedParams } from '../records/evaluated-types.ts'
import { numberParam } from '../records/number-param.ts'
import type { PropertyValue, Rect, Vec2 } from '../records/value-types.ts'
import { type Cubic, cubicPoint } from './bezier.ts'

// A grid of bezier patches over a rectangle of the layer. Vertices and handles are parameters of the effect that
// exist only once the user has moved them; absent ones are at rest.

export interface MeshWarpGrid {
  rows: number
  cols: number
  x: number
  y: number
  w: number
  h: number
}

/** The way in which a handle leaves its vertex: right, down, left or up. */
export type HandleDirection = 0 | 1 | 2 | 3
const RIGHT = 0
const DOWN = 1
const LEFT = 2
const UP = 3

/** Reads one parameter of the effect. */
type MeshParamReader = (paramId: string) => PropertyValue | undefined

export function meshVertexParamId(row: number, col: number): string {
  return `mv_${row}_${col}`
}

export function meshHandleParamId(row: number, col: number, direction: HandleDirection): string {
  return `mh_${row}_${col}_${direction}`
}

export function isMeshWarpParamId(id: string): boolean {
  return /^(mv_\d+_\d+|mh_\d+_\d+_[0-3])$/.test(id)
}

/** The directions in which an edge leaves a vertex. */
export function handleDirsAt({ rows, cols }: MeshWarpGrid, row: number, col: number): HandleDirection[] {
  const directions: HandleDirection[] = []
  if (col < cols) directions.push(RIGHT)
  if (row < rows) directions.push(DOWN)
  if (col > 0) directions.push(LEFT)
  if (row > 0) directions.push(UP)
  return directions
}

export function oppositeHandleDir(direction: HandleDirection): HandleDirection {
  return ((direction + 2) % 4) as HandleDirection
}

function isUsableRect({ x, y, w, h }: Rect): boolean {
  return [x, y, w, h].every(Number.isFinite) && w > 1e-6 && h > 1e-6
}

/** The rectangle that the effect keeps for its grid; null until there is a usable one. */
export function parseMeshRect(meshData: PropertyValue | undefined): Rect | null {
  if (typeof meshData !== 'object') return null
  const { x, y, w, h } = meshData as Partial<Record<keyof Rect, unknown>>
  if (typeof x !== 'number' || typeof y !== 'number' || typeof w !== 'number' || typeof h !== 'number') return null
  return isUsableRect({ x, y, w, h }) ? { x, y, w, h } : null
}

export function meshWarpGridOf(params: EvaluatedParams, fallback: Rect | null | undefined): MeshWarpGrid | null {
  const rect = parseMeshRect(params['meshData']) ?? fallback
  if (!rect || !isUsableRect(rect)) return null
  const count = (id: string) => Math.min(24, Math.max(1, Math.round(numberParam(params, id, 3))))
  return { rows: count('rows'), cols: count('columns'), x: rect.x, y: rect.y, w: rect.w, h: rect.h }
}

function restVertex({ rows, cols, x, y, w, h }: MeshWarpGrid, row: number, col: number): Vec2 {
  return { x: x + (col / cols) * w, y: y + (row / rows) * h }
}

function restHandle({ rows, cols, w, h }: MeshWarpGrid, direction: HandleDirection): Vec2 {
  const sign = direction === RIGHT || direction === DOWN ? 1 : -1
  return direction === RIGHT || direction === LEFT
    ? { x: (sign * w) / cols / 3, y: 0 }
    : { x: 0, y: (sign * h) / rows / 3 }
}

function asPoint(value: PropertyValue | undefined): Vec2 | null {
  if (typeof value !== 'object' || !('x' in value && 'y' in value)) return null
  const { x, y } = value
  return Number.isFinite(x) && Number.isFinite(y) ? (value as Vec2) : null
}

/** The grid as it is: moved vertices and handles, the others at rest. */
export interface MeshWarpAccessor {
  vertex: (row: number, col: number) => Vec2
  handle: (row: number, col: number, direction: HandleDirection) => Vec2
}

export function meshWarpAccessor(grid: MeshWarpGrid, read: MeshParamReader): MeshWarpAccessor {
  return {
    vertex: (row, col) => asPoint(read(meshVertexParamId(row, col))) ?? restVertex(grid, row, col),
    handle: (row, col, direction) =>
      asPoint(read(meshHandleParamId(row, col, direction))) ?? restHandle(grid, direction),
  }
}

function edgeCubic(from: Vec2, leaving: Vec2, to: Vec2, arriving: Vec2): Cubic {
  return [from, { x: from.x + leaving.x, y: from.y + leaving.y }, { x: to.x + arriving.x, y: to.y + arriving.y }, to]
}

/** The edge from a vertex to the one on its right. */
export function meshRowEdge({ vertex, handle }: MeshWarpAccessor, row: number, col: number): Cubic {
  return edgeCubic(vertex(row, col), handle(row, col, RIGHT), vertex(row, col + 1), handle(row, col + 1, LEFT))
}

/** The edge from a vertex to the one below. */
export function meshColumnEdge({ vertex, handle }: MeshWarpAccessor, row: number, col: number): Cubic {
  return edgeCubic(vertex(row, col), handle(row, col, DOWN), vertex(row + 1, col), handle(row + 1, col, UP))
}

function isMoved(value: PropertyValue | undefined, rest: Vec2): boolean {
  const point = asPoint(value)
  return point !== null && (Math.abs(point.x - rest.x) > 1e-4 || Math.abs(point.y - rest.y) > 1e-4)
}

/** Whether the grid bends anything. */
export function isMeshWarpEdited(grid: MeshWarpGrid, read: MeshParamReader): boolean {
  for (let row = 0; row <= grid.rows; row++) {
    for (let col = 0; col <= grid.cols; col++) {
      if (isMoved(read(meshVertexParamId(row, col)), restVertex(grid, row, col))) return true
      for (const direction of handleDirsAt(grid, row, col)) {
        if (isMoved(read(meshHandleParamId(row, col, direction)), restHandle(grid, direction))) return true
      }
    }
  }
  return false
}

interface MeshWarpMesh {
  /** x and y of each vertex, row by row. */
  rest: Float32Array
  verts: Float32Array
  tris: Uint16Array | Uint32Array
  /** Vertices in a row. */
  columns: number
}

const MAX_VERTICES = 65535

/** The most cuts per cell, up to the wanted quality, whose vertices can still be numbered with 16 bits. */
function cutsPerCell({ rows, cols }: MeshWarpGrid, quality: number): number {
  let cuts = Math.min(40, Math.max(1, Math.round(quality)))
  while (cuts > 1 && (cols * cuts + 1) * (rows * cuts + 1) > MAX_VERTICES) cuts--
  return cuts
}

/** Two triangles for each cell between rows and columns of vertices. */
export function meshTriangles(rows: number, columns: number): Uint16Array | Uint32Array {
  const Indices = rows * columns > MAX_VERTICES ? Uint32Array : Uint16Array
  const tris = new Indices((rows - 1) * (columns - 1) * 6)
  let k = 0
  for (let i = 0; i < rows - 1; i++) {
    for (let j = 0; j < columns - 1; j++) {
      const a = i * columns + j
      tris.set([a, a + 1, a + columns, a + 1, a + columns + 1, a + columns], k)
      k += 6
    }
  }
  return tris
}

/** A patch between four edges: a point of each pair of opposite edges, blended, without what both count twice. */
function patchPoint(top: Vec2, bottom: Vec2, left: Vec2, right: Vec2, corners: Corners, u: number, v: number): Vec2 {
  const { topLeft, topRight, bottomLeft, bottomRight } = corners
  const blend = (axis: 'x' | 'y') =>
    (1 - v) * top[axis] +
    v * bottom[axis] +
    (1 - u) * left[axis] +
    u * right[axis] -
    ((1 - v) * ((1 - u) * topLeft[axis] + u * topRight[axis]) +
      v * ((1 - u) * bottomLeft[axis] + u * bottomRight[axis]))
  return { x: blend('x'), y: blend('y') }
}

interface Corners {
  topLeft: Vec2
  topRight: Vec2
  bottomLeft: Vec2
  bottomRight: Vec2
}

/** The bent grid as triangles. `amount` goes from 0, at rest, to 1. */
export function tessellateMeshWarp(
  grid: MeshWarpGrid,
  accessor: MeshWarpAccessor,
  quality: number,
  amount = 1,
): MeshWarpMesh {
  const cuts = cutsPerCell(grid, quality)
  const columns = grid.cols * cuts + 1
  const rows = grid.rows * cuts + 1
  const rest = new Float32Array(rows * columns * 2)
  const verts = new Float32Array(rows * columns * 2)
  for (let row = 0; row < grid.rows; row++) {
    for (let col = 0; col < grid.cols; col++) {
      const top = meshRowEdge(accessor, row, col)
      const bottom = meshRowEdge(accessor, row + 1, col)
      const left = meshColumnEdge(accessor, row, col)
      const right = meshColumnEdge(accessor, row, col + 1)
      const corners = { topLeft: top[0], topRight: top[3], bottomLeft: bottom[0], bottomRight: bottom[3] }
      const tops: Vec2[] = []
      const bottoms: Vec2[] = []
      for (let j = 0; j <= cuts; j++) {
        tops.push(cubicPoint(top, j / cuts))
        bottoms.push(cubicPoint(bottom, j / cuts))
      }
      // Cells share their border vertices; the last row and column belong to the last cells.
      const endRow = row === grid.rows - 1 ? cuts : cuts - 1
      const endColumn = col === grid.cols - 1 ? cuts : cuts - 1
      for (let i = 0; i <= endRow; i++) {
        const v = i / cuts
        const onLeft = cubicPoint(left, v)
        const onRight = cubicPoint(right, v)
        const y = grid.y + ((row * cuts + i) / (rows - 1)) * grid.h
        for (let j = 0; j <= endColumn; j++) {
          const x = grid.x + ((col * cuts + j) / (columns - 1)) * grid.w
          const point = patchPoint(tops[j]!, bottoms[j]!, onLeft, onRight, corners, j / cuts, v)
          const k = ((row * cuts + i) * columns + col * cuts + j) * 2
          rest[k] = x
          rest[k + 1] = y
          verts[k] = x + (point.x - x) * amount
          verts[k + 1] = y + (point.y - y) * amount
        }
      }
    }
  }
  return { rest, verts, tris: meshTriangles(rows, columns), columns }
}
