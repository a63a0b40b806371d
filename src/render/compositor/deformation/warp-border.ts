import { meshTriangles } from '../../../document/paths/mesh-warp-grid.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { DeformedMesh } from './shown-triangles.ts'

/** In buffer pixels: as far as the smooth border of a picture reaches that ends with its grid. */
const BORDER = 1

type Grid = Pick<DeformedMesh, 'rest' | 'places'>

/** Places a vertex beyond the end of a line of two others. */
type Extension = (grid: Grid, vertex: number, end: number, inner: number) => void

/**
 * A grid of vertices that goes on beyond its edges: by a narrow border as it ends, and from there on without bending,
 * as far as the picture was drawn, so that a text which got longer isn't cut off.
 */
export function withBorder(grid: Grid, columns: number, drawn: Rect | null): Grid & Pick<DeformedMesh, 'tris'> {
  const bordered = surrounded(grid, columns, continueLine)
  const width = columns + 2
  const reach = drawn ? reachBeyond(bordered.rest, drawn) : 0
  if (reach <= BORDER) return { ...bordered, tris: meshTriangles(bordered.rest.length / 2 / width, width) }
  const wide = surrounded(bordered, width, (wider, vertex, end, inner) => carryOn(wider, vertex, end, inner, reach))
  return { ...wide, tris: outsideFirst(wide.rest.length / 2 / (width + 2), width + 2) }
}

/** With one more row or column on each side. */
function surrounded({ rest, places }: Grid, columns: number, extend: Extension): Grid {
  const rows = rest.length / 2 / columns
  const width = columns + 2
  const grid = { rest: new Float32Array(2 * (rows + 2) * width), places: new Float32Array(2 * (rows + 2) * width) }
  for (let row = 0; row < rows; row++) {
    const [from, to] = [2 * row * columns, 2 * ((row + 1) * width + 1)]
    grid.rest.set(rest.subarray(from, from + 2 * columns), to)
    grid.places.set(places.subarray(from, from + 2 * columns), to)
    const first = (row + 1) * width
    extend(grid, first, first + 1, first + 2)
    extend(grid, first + width - 1, first + width - 2, first + width - 3)
  }
  const last = (rows + 1) * width
  for (let column = 0; column < width; column++) {
    extend(grid, column, column + width, column + 2 * width)
    extend(grid, last + column, last + column - width, last + column - 2 * width)
  }
  return grid
}

const continueLine: Extension = ({ rest, places }, vertex, end, inner) => {
  const [dx, dy] = [rest[2 * end]! - rest[2 * inner]!, rest[2 * end + 1]! - rest[2 * inner + 1]!]
  const part = BORDER / Math.max(1e-6, Math.hypot(dx, dy))
  for (const axis of [0, 1]) {
    rest[2 * vertex + axis] = rest[2 * end + axis]! + part * (rest[2 * end + axis]! - rest[2 * inner + axis]!)
    places[2 * vertex + axis] = places[2 * end + axis]! + part * (places[2 * end + axis]! - places[2 * inner + axis]!)
  }
}

/** Moves a vertex along with the end of its line. */
function carryOn({ rest, places }: Grid, vertex: number, end: number, inner: number, reach: number) {
  const [dx, dy] = [rest[2 * end]! - rest[2 * inner]!, rest[2 * end + 1]! - rest[2 * inner + 1]!]
  const part = reach / Math.max(1e-6, Math.hypot(dx, dy))
  for (const [axis, way] of [dx, dy].entries()) {
    rest[2 * vertex + axis] = rest[2 * end + axis]! + part * way
    places[2 * vertex + axis] = places[2 * end + axis]! + part * way
  }
}

/** How far a picture lies beyond its grid, however both are turned; 0 when it ends with it. */
function reachBeyond(rest: Float32Array, { x, y, w, h }: Rect): number {
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity]
  for (let k = 0; k < rest.length; k += 2) {
    minX = Math.min(minX, rest[k]!)
    maxX = Math.max(maxX, rest[k]!)
    minY = Math.min(minY, rest[k + 1]!)
    maxY = Math.max(maxY, rest[k + 1]!)
  }
  const excess = Math.max(minX - x, minY - y, x + w - maxX, y + h - maxY)
  return Math.max(0, 2 * excess)
}

/** Later triangles lie over earlier ones, and what is bent over what isn't. */
function outsideFirst(rows: number, columns: number): DeformedMesh['tris'] {
  const all = meshTriangles(rows, columns)
  const ordered = all.slice()
  let [outer, inner] = [0, 12 * (rows + columns - 4)]
  const isInner = (row: number, column: number) => row > 0 && row < rows - 2 && column > 0 && column < columns - 2
  for (let row = 0; row < rows - 1; row++) {
    for (let column = 0; column < columns - 1; column++) {
      const cell = 6 * (row * (columns - 1) + column)
      const to = isInner(row, column) ? inner : outer
      ordered.set(all.subarray(cell, cell + 6), to)
      if (to === inner) inner += 6
      else outer += 6
    }
  }
  return ordered
}
