import { distanceToSegment, type Polyline } from '../../../document/paths/flatten.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { TriangleSizes } from './triangle-sizes.ts'

type Sizes = Pick<TriangleSizes, 'sizeAt' | 'coreLevel' | 'tolerance' | 'longestSize'>

/** The parts of contours that the core's outlines don't follow. */
export function strayingPieces(
  contours: readonly Vec2[][],
  core: readonly (readonly Vec2[])[],
  { sizeAt, coreLevel, tolerance, longestSize }: Sizes,
  step: number,
): Polyline[] {
  const near = coreLevel + 2 * tolerance + step
  const segments = new SegmentHash(core, Math.max(4 * step, near + 0.3 * longestSize))
  return contours.flatMap((points) => {
    const isStray = points.map(({ x, y }) => segments.distanceTo(x, y) > near + 0.3 * sizeAt(x, y))
    if (!isStray.includes(true)) return []
    return runsOf(points, withSurroundings(points, isStray, sizeAt))
  })
}

/** Also what lies within one edge's length of a straying point. */
function withSurroundings(
  points: readonly Vec2[],
  isStray: readonly boolean[],
  sizeAt: Sizes['sizeAt'],
): readonly boolean[] {
  const isMarked = [...isStray]
  const count = points.length
  points.forEach((point, start) => {
    if (!isStray[start]) return
    const reach = sizeAt(point.x, point.y)
    for (const way of [1, -1]) {
      let length = 0
      for (let steps = 1, at = start; steps < count && length < reach; steps++) {
        const next = (at + way + count) % count
        // The walk from there goes on.
        if (isStray[next]) break
        length += Math.hypot(points[next]!.x - points[at]!.x, points[next]!.y - points[at]!.y)
        isMarked[next] = true
        at = next
      }
    }
  })
  return isMarked
}

function runsOf(points: readonly Vec2[], isMarked: readonly boolean[]): Polyline[] {
  const start = isMarked.indexOf(false)
  if (start < 0) return [{ points: [...points], closed: true }]
  const runs: Vec2[][] = [[]]
  for (let steps = 1; steps <= points.length; steps++) {
    const at = (start + steps) % points.length
    if (isMarked[at]) runs[runs.length - 1]!.push(points[at]!)
    else runs.push([])
  }
  return runs.filter((run) => run.length >= 2).map((run) => ({ points: run, closed: false }))
}

/** Segments by the cells that they touch. */
class SegmentHash {
  readonly #cells = new Map<number, number[]>()
  readonly #cell: number

  constructor(outlines: readonly (readonly Vec2[])[], cell: number) {
    this.#cell = cell
    for (const points of outlines) {
      points.forEach((b, index) => this.#add(points[(index || points.length) - 1]!, b))
    }
  }

  #add(a: Vec2, b: Vec2) {
    const cellOf = (value: number) => Math.floor(value / this.#cell)
    for (let row = cellOf(Math.min(a.y, b.y)); row <= cellOf(Math.max(a.y, b.y)); row++) {
      for (let column = cellOf(Math.min(a.x, b.x)); column <= cellOf(Math.max(a.x, b.x)); column++) {
        const key = cellKey(column, row)
        const segments = this.#cells.get(key)
        if (segments) segments.push(a.x, a.y, b.x, b.y)
        else this.#cells.set(key, [a.x, a.y, b.x, b.y])
      }
    }
  }

  /** Infinite when nothing is within one cell's size. */
  distanceTo(x: number, y: number): number {
    const [column, row] = [Math.floor(x / this.#cell), Math.floor(y / this.#cell)]
    let nearest = Infinity
    for (let at = 0; at < 9; at++) {
      const segments = this.#cells.get(cellKey(column - 1 + (at % 3), row - 1 + Math.floor(at / 3))) ?? []
      for (let i = 0; i < segments.length; i += 4) {
        const [ax, ay, bx, by] = [segments[i]!, segments[i + 1]!, segments[i + 2]!, segments[i + 3]!]
        nearest = Math.min(nearest, distanceToSegment(x, y, ax, ay, bx, by))
      }
    }
    return nearest
  }
}

function cellKey(column: number, row: number): number {
  return (column + 32768) * 65536 + row + 32768
}
