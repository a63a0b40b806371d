import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { distancesTo } from './distance-transform.ts'
import { type AlphaTest, SOLID_ALPHA } from './puppet-types.ts'

export interface GridNodes {
  /** Of the first node, in the layer. */
  x: number
  y: number
  /** Between two nodes. */
  step: number
  columns: number
  rows: number
}

/**
 * The layer's alpha on a grid of nodes, and how far each is from the shape. Places are counted from the grid's corner,
 * in layer pixels.
 */
export interface AnalysisGrid extends GridNodes {
  solid: Uint8Array
  /** 1 for every node with any alpha. */
  occupied: Uint8Array
  /** Alpha beyond that of the faintest solid place. */
  excess: Float32Array
  /** Negative within the shape; `FAR` everywhere when there is none. */
  distance: Float32Array
}

const FAR = 1e9
/** Round the analysed region, besides the margin. */
const ROOM = 32
const MOST_NODES = 360_000
const MOST_NODES_A_SIDE = 1536
const STEP_ROWS = 16

/** `margin` is how far the mesh will reach beyond the shape. */
export function planNodes({ x, y, w, h }: Rect, margin: number): GridNodes {
  const step = Math.max(Math.sqrt((w * h) / MOST_NODES), Math.max(w, h) / MOST_NODES_A_SIDE, 0.5)
  const pad = margin + ROOM + 3 * step
  const columns = Math.ceil((w + 2 * pad) / step) + 1
  const rows = Math.ceil((h + 2 * pad) / step) + 1
  return { x: x - pad, y: y - pad, step, columns, rows }
}

/** Only those of the nodes within a region, with so much room round it that nothing is missed. */
export function nodesWithin(nodes: GridNodes, region: Rect, margin: number): GridNodes {
  const { x, y, step } = nodes
  const pad = margin + ROOM + 3 * step
  const [left, top] = [region.x - pad - x, region.y - pad - y].map((from) => Math.max(0, Math.floor(from / step)))
  const right = Math.min(nodes.columns, Math.ceil((region.x + region.w + pad - x) / step) + 1)
  const bottom = Math.min(nodes.rows, Math.ceil((region.y + region.h + pad - y) / step) + 1)
  const [columns, rows] = [Math.max(2, right - left!), Math.max(2, bottom - top!)]
  return { x: x + left! * step, y: y + top! * step, step, columns, rows }
}

/** Nothing outside of the bounds is looked at. */
export function* analyzeAlpha(nodes: GridNodes, bounds: Rect, alphaAt: AlphaTest): Steps<AnalysisGrid> {
  const count = nodes.columns * nodes.rows
  const grid: AnalysisGrid = {
    ...nodes,
    solid: new Uint8Array(count),
    occupied: new Uint8Array(count),
    excess: new Float32Array(count).fill(-0.5),
    distance: new Float32Array(count).fill(FAR),
  }
  const hasSolid = yield* sampleAlpha(grid, bounds, alphaAt)
  if (hasSolid) yield* measureDistances(grid)
  return grid
}

function* sampleAlpha(grid: AnalysisGrid, { x: left, y: top, w, h }: Rect, alphaAt: AlphaTest): Steps<boolean> {
  const { step, columns, rows, solid, occupied, excess } = grid
  let hasSolid = false
  for (let row = 0; row < rows; row++) {
    if (row % STEP_ROWS === 0) yield
    const y = grid.y + row * step
    if (y < top || y > top + h) continue
    for (let column = 0, node = row * columns; column < columns; column++, node++) {
      const x = grid.x + column * step
      if (x < left || x > left + w) continue
      const alpha = alphaAt(x, y)
      excess[node] = alpha - SOLID_ALPHA
      if (alpha > 0) occupied[node] = 1
      if (alpha < SOLID_ALPHA) continue
      solid[node] = 1
      hasSolid = true
    }
  }
  return hasSolid
}

function* measureDistances(grid: AnalysisGrid): Steps<void> {
  const { solid, distance, step, columns, rows } = grid
  const outside = yield* distancesTo(solid, 1, columns, rows)
  const inside = yield* distancesTo(solid, 0, columns, rows)
  for (let node = 0; node < solid.length; node++) {
    distance[node] = (solid[node] ? 0.5 - inside[node]! : outside[node]! - 0.5) * step
  }
  yield
  refineBorder(grid)
  yield
  smooth(distance, columns, rows)
}

/** Between two nodes of which one is solid, their alpha tells where the shape ends. */
function refineBorder({ solid, excess, distance, step, columns, rows }: AnalysisGrid): void {
  const around = [-1, 1, -columns, columns]
  for (let row = 1; row < rows - 1; row++) {
    for (let node = row * columns + 1; node < (row + 1) * columns - 1; node++) {
      const own = solid[node]!
      if (
        solid[node - 1] === own &&
        solid[node + 1] === own &&
        solid[node - columns] === own &&
        solid[node + columns] === own
      ) {
        continue
      }
      let nearest = Infinity
      for (const offset of around) {
        if (solid[node + offset] === own) continue
        const alpha = excess[node]!
        nearest = Math.min(nearest, (step * Math.abs(alpha)) / Math.abs(alpha - excess[node + offset]!))
      }
      distance[node] = own ? -nearest : nearest
    }
  }
}

/** Weights 1, 2, 1 along both axes; the outermost nodes stay. */
function smooth(distance: Float32Array, columns: number, rows: number): void {
  const along = distance.slice()
  for (let row = 1; row < rows - 1; row++) {
    for (let node = row * columns + 1; node < (row + 1) * columns - 1; node++) {
      along[node] = (distance[node - 1]! + 2 * distance[node]! + distance[node + 1]!) / 4
    }
  }
  for (let row = 1; row < rows - 1; row++) {
    for (let node = row * columns + 1; node < (row + 1) * columns - 1; node++) {
      distance[node] = (along[node - columns]! + 2 * along[node]! + along[node + columns]!) / 4
    }
  }
}

/** Makes the outermost nodes far from everything, so that outlines close before them. */
export function clearBorder({ distance, columns, rows }: AnalysisGrid): void {
  distance.fill(FAR, 0, columns)
  distance.fill(FAR, (rows - 1) * columns)
  for (let row = 1; row < rows; row++) distance[row * columns] = distance[row * columns - 1] = FAR
}

/** The distance between the nodes; `FAR` outside of the grid. */
export function distanceAt({ distance, step, columns, rows }: AnalysisGrid, x: number, y: number): number {
  const [u, v] = [x / step, y / step]
  if (!(u >= 0 && v >= 0 && u <= columns - 1 && v <= rows - 1)) return FAR
  const column = Math.min(columns - 2, Math.floor(u))
  const row = Math.min(rows - 2, Math.floor(v))
  const [s, t] = [u - column, v - row]
  const node = row * columns + column
  const top = distance[node]! * (1 - s) + distance[node + 1]! * s
  const bottom = distance[node + columns]! * (1 - s) + distance[node + columns + 1]! * s
  return top * (1 - t) + bottom * t
}
