import { meshTriangles } from '../../../document/paths/mesh-warp-grid.ts'
import type { DeformedMesh } from './shown-triangles.ts'

/** In buffer pixels: as far as the smooth border of a picture reaches that ends with its grid. */
const BORDER = 1

/** A grid of vertices with one more row or column on each side, which goes on as the grid ends. */
export function withBorder(
  rest: Float32Array,
  places: Float32Array,
  columns: number,
): Pick<DeformedMesh, 'rest' | 'places' | 'tris'> {
  const rows = rest.length / 2 / columns
  const width = columns + 2
  const grid = { rest: new Float32Array(2 * (rows + 2) * width), places: new Float32Array(2 * (rows + 2) * width) }
  for (let row = 0; row < rows; row++) {
    const [from, to] = [2 * row * columns, 2 * ((row + 1) * width + 1)]
    grid.rest.set(rest.subarray(from, from + 2 * columns), to)
    grid.places.set(places.subarray(from, from + 2 * columns), to)
    const first = (row + 1) * width
    continueLine(grid, first, first + 1, first + 2)
    continueLine(grid, first + width - 1, first + width - 2, first + width - 3)
  }
  const last = (rows + 1) * width
  for (let column = 0; column < width; column++) {
    continueLine(grid, column, column + width, column + 2 * width)
    continueLine(grid, last + column, last + column - width, last + column - 2 * width)
  }
  return { ...grid, tris: meshTriangles(rows + 2, width) }
}

/** Places a vertex beyond the end of a line of two others. */
function continueLine(
  { rest, places }: Pick<DeformedMesh, 'rest' | 'places'>,
  vertex: number,
  end: number,
  inner: number,
) {
  const [dx, dy] = [rest[2 * end]! - rest[2 * inner]!, rest[2 * end + 1]! - rest[2 * inner + 1]!]
  const part = BORDER / Math.max(1e-6, Math.hypot(dx, dy))
  for (const axis of [0, 1]) {
    rest[2 * vertex + axis] = rest[2 * end + axis]! + part * (rest[2 * end + axis]! - rest[2 * inner + axis]!)
    places[2 * vertex + axis] = places[2 * end + axis]! + part * (places[2 * end + axis]! - places[2 * inner + axis]!)
  }
}
