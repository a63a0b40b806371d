import type { Vec2 } from '../../../document/records/value-types.ts'
import { type AnalysisGrid, distanceAt } from './analysis-grid.ts'

/** How fine the mesh is where. Places and pins are counted from the grid's corner. */
export interface TriangleSizes {
  /** The wanted length of edges at a place. */
  sizeAt: (x: number, y: number) => number
  minEdge: number
  /** How far from the shape its mesh ends. */
  coreLevel: number
  /** How far the band round it goes. */
  supportLevel: number
  /** How far outlines may be from the traced ones. */
  tolerance: number
  /** Of edges far from every pin. */
  longestSize: number
}

interface SizeWishes {
  /** How many triangles the shape should have. */
  triangles: number
  coreLevel: number
  /** Of the analysed region. */
  regionArea: number
}

/** Null when there is neither a shape nor a pin. Pins outside of the shape get a small disc of their own. */
export function planTriangleSizes(
  grid: AnalysisGrid,
  pins: readonly Vec2[],
  { triangles, coreLevel, regionArea }: SizeWishes,
): TriangleSizes | null {
  const { step } = grid
  const nodes = countNodes(grid, coreLevel)
  if (nodes === 0 && pins.length === 0) return null
  const area = nodes > 0 ? nodes * step * step : Math.max(0.05 * regionArea, 16 * step * step)
  const base = Math.sqrt((4 * area) / (Math.sqrt(3) * triangles))
  for (const pin of pins) {
    if (distanceAt(grid, pin.x, pin.y) >= coreLevel) addDisc(grid, pin, Math.max(0.5 * base, 2 * step), coreLevel)
  }
  const densityAt = pinDensity(pins, base)
  const ratio = Math.sqrt(trianglesNeeded(grid, coreLevel, base, densityAt) / triangles)
  const size = base * Math.min(2.5, Math.max(0.5, ratio || 1))
  const minEdge = Math.max(1.5 * step, 1.5)
  return {
    sizeAt: (x, y) => Math.max(minEdge, size * densityAt(x, y)),
    minEdge,
    coreLevel,
    supportLevel: coreLevel + Math.min(32, Math.max(3, 0.8 * size)),
    tolerance: Math.max(0.65 * step, Math.min(1, 0.04 * size)),
    longestSize: Math.max(minEdge, 1.7 * size),
  }
}

function countNodes({ distance }: AnalysisGrid, coreLevel: number): number {
  let count = 0
  for (let node = 0; node < distance.length; node++) if (distance[node]! < coreLevel) count++
  return count
}

/** A multiple of the base size: small near pins, where the mesh bends most. */
function pinDensity(pins: readonly Vec2[], base: number): (x: number, y: number) => number {
  if (pins.length === 0) return () => 1
  const [xs, ys] = [Float64Array.from(pins, ({ x }) => x), Float64Array.from(pins, ({ y }) => y)]
  return (x, y) => {
    let nearest = Infinity
    for (let pin = 0; pin < xs.length; pin++) {
      const [dx, dy] = [xs[pin]! - x, ys[pin]! - y]
      nearest = Math.min(nearest, dx * dx + dy * dy)
    }
    const t = Math.min(1, Math.max(0, (Math.sqrt(nearest) - 1.5 * base) / (6 * base)))
    return 0.55 + 1.15 * t * t * (3 - 2 * t)
  }
}

/** Sums over every third node of every third row: sizes change slowly. */
const STRIDE = 3

function trianglesNeeded(
  { distance, step, columns, rows }: AnalysisGrid,
  coreLevel: number,
  base: number,
  densityAt: (x: number, y: number) => number,
): number {
  let sum = 0
  for (let row = 1; row < rows; row += STRIDE) {
    for (let column = 1; column < columns; column += STRIDE) {
      if (!(distance[row * columns + column]! < coreLevel)) continue
      const density = densityAt(column * step, row * step)
      sum += 1 / (density * density)
    }
  }
  return (sum * (STRIDE * step) ** 2) / ((Math.sqrt(3) / 4) * base * base)
}

/** Beyond the mesh's own reach there must be room for the band round it. */
const BAND = 32

function addDisc({ distance, step, columns, rows }: AnalysisGrid, { x, y }: Vec2, radius: number, coreLevel: number) {
  const half = radius + coreLevel + BAND + 2 * step
  const first = (at: number) => Math.max(1, Math.ceil((at - half) / step))
  const last = (at: number, count: number) => Math.min(count - 2, Math.floor((at + half) / step))
  for (let row = first(y); row <= last(y, rows); row++) {
    for (let column = first(x); column <= last(x, columns); column++) {
      const node = row * columns + column
      distance[node] = Math.min(distance[node]!, Math.hypot(column * step - x, row * step - y) - radius)
    }
  }
}
