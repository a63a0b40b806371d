import type { Polyline } from '../../../document/paths/flatten.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'

type SizeAt = (x: number, y: number) => number

const SHARP_TURN = Math.cos(Math.PI / 4)
const DEEPEST = 16

/**
 * A line as edges of about the wanted size, which may differ from place to place. Corners stay, and no part is farther
 * from the old line than the tolerance.
 */
export function resampleContour({ points, closed }: Polyline, sizeAt: SizeAt, tolerance: number): Vec2[] {
  const segments = closed ? points.length : points.length - 1
  if (segments < 1) return [...points]
  const line = closed ? [...points, points[0]!] : points
  const scaled = scaledLengths(line, sizeAt)
  const breaks = [0, ...sharpTurns(line), segments]
  const fewest = closed && breaks.length === 2 ? 3 : 1
  const sampler = new LineSampler(line, scaled, tolerance)
  for (let at = 0; at < breaks.length - 1; at++) {
    const [from, to] = [scaled[breaks[at]!]!, scaled[breaks[at + 1]!]!]
    const pieces = Math.max(fewest, Math.ceil(to - from))
    for (let piece = 0; piece < pieces; piece++) {
      sampler.add(from + ((to - from) * piece) / pieces, from + ((to - from) * (piece + 1)) / pieces)
    }
  }
  return closed ? sampler.samples : [...sampler.samples, points[points.length - 1]!]
}

/** The way to each point, counted in edges of the wanted size. */
function scaledLengths(line: readonly Vec2[], sizeAt: SizeAt): Float64Array {
  const lengths = new Float64Array(line.length)
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1]!, line[i]!]
    lengths[i] = lengths[i - 1]! + Math.hypot(b.x - a.x, b.y - a.y) / sizeAt((a.x + b.x) / 2, (a.y + b.y) / 2)
  }
  return lengths
}

function sharpTurns(line: readonly Vec2[]): number[] {
  const turns: number[] = []
  for (let i = 1; i < line.length - 1; i++) {
    const [a, b, c] = [line[i - 1]!, line[i]!, line[i + 1]!]
    const [ux, uy, vx, vy] = [b.x - a.x, b.y - a.y, c.x - b.x, c.y - b.y]
    if (ux * vx + uy * vy < SHARP_TURN * Math.hypot(ux, uy) * Math.hypot(vx, vy)) turns.push(i)
  }
  return turns
}

class LineSampler {
  readonly samples: Vec2[] = []
  readonly #line: readonly Vec2[]
  readonly #lengths: Float64Array
  readonly #tolerance: number

  constructor(line: readonly Vec2[], lengths: Float64Array, tolerance: number) {
    this.#line = line
    this.#lengths = lengths
    this.#tolerance = tolerance
  }

  /** The start of a piece, and as many points within it as the line needs to stay close. */
  add(from: number, to: number, depth = 0): void {
    const [a, b] = [this.#pointAt(from), this.#pointAt(to)]
    if (depth >= DEEPEST || this.#isNear(from, to, a, b)) {
      this.samples.push(a)
      return
    }
    const middle = (from + to) / 2
    this.add(from, middle, depth + 1)
    this.add(middle, to, depth + 1)
  }

  /** The last point whose way isn't longer. */
  #indexAt(length: number): number {
    let low = 0
    let high = this.#lengths.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.#lengths[middle]! <= length) low = middle
      else high = middle - 1
    }
    return low
  }

  #pointAt(length: number): Vec2 {
    const index = Math.min(this.#line.length - 2, this.#indexAt(length))
    const [a, b] = [this.#line[index]!, this.#line[index + 1]!]
    const [from, to] = [this.#lengths[index]!, this.#lengths[index + 1]!]
    const t = to > from ? Math.min(1, (length - from) / (to - from)) : 0
    return { x: a.x + (b.x - a.x) * t, y: a.y + (b.y - a.y) * t }
  }

  #isNear(from: number, to: number, a: Vec2, b: Vec2): boolean {
    const [dx, dy] = [b.x - a.x, b.y - a.y]
    const chord = Math.hypot(dx, dy)
    for (let i = this.#indexAt(from) + 1; i < this.#line.length && this.#lengths[i]! < to; i++) {
      const [x, y] = [this.#line[i]!.x - a.x, this.#line[i]!.y - a.y]
      const distance = chord > 1e-12 ? Math.abs(x * dy - y * dx) / chord : Math.hypot(x, y)
      if (distance > this.#tolerance) return false
    }
    return true
  }
}
