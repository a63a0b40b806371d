/*
 * Turns a line of points into a chain of cubic curves by fitting one curve and splitting where it
 * misses. `fitCubics` gives each point a parameter by the distance travelled, solves for the two
 * handle lengths and measures the worst miss. A near miss gets one round of adjusted parameters.
 * What is still too far off is cut at its worst point, and both parts go through the same steps
 * with a shared tangent.
 */
import type { Vec2 } from '../records/value-types.ts'
import { type Cubic, cubicDerivative, cubicPoint, straightCubic } from './bezier.ts'
import { directionBetween } from './outline-walk.ts'

/**
 * Bounds the recursion, and with it the result to 4096 curves.
 */
const DEEPEST = 12

interface Fit {
  cubic: Cubic
  /** The greatest distance of a point from the curve at its parameter, and which point that is. */
  error: number
  /**
   * Stays 0 when no inner point misses the curve, which leaves no place to split.
   */
  worst: number
}

/**
 * Smoothly joined curves along the points, no farther from them than the tolerance. The tangents point from both ends
 * into the line.
 */
export function fitCubics(points: readonly Vec2[], start: Vec2, end: Vec2, tolerance: number, depth = 0): Cubic[] {
  // Needs at least two points. Exactly two give a straight line, whatever the tangents are.
  const last = points.length - 1
  if (last === 1) return [straightCubic(points[0]!, points[1]!)]
  const parameters = chordParameters(points)
  let fit = fitCubicSegment(points, parameters, start, end)
  if (fit.error <= tolerance) return [fit.cubic]
  // With a tolerance of 0.5, an error up to 2 gets this second try; a larger one goes straight to
  // the split.
  if (fit.error <= 4 * tolerance && depth < DEEPEST) {
    const better = fitCubicSegment(points, improvedParameters(points, parameters, fit.cubic), start, end)
    if (better.error < fit.error) fit = better
    if (fit.error <= tolerance) return [fit.cubic]
  }
  const { worst } = fit
  // At the depth limit the curve is returned even when it exceeds the tolerance.
  if (depth >= DEEPEST || worst <= 0 || worst >= last) return [fit.cubic]
  // Both parts use this direction, negated for the first, so the handles at the cut lie in line
  // and the join is smooth.
  const along = directionBetween(points[worst - 1]!, points[worst + 1]!) ??
    directionBetween(points[worst - 1]!, points[worst]!) ?? { x: 1, y: 0 }
  return [
    ...fitCubics(points.slice(0, worst + 1), start, { x: -along.x, y: -along.y }, tolerance, depth + 1),
    ...fitCubics(points.slice(worst), along, end, tolerance, depth + 1),
  ]
}

function lengthOf(points: readonly Vec2[]): number {
  let length = 0
  for (let i = 1; i < points.length; i++) {
    length += Math.hypot(points[i]!.x - points[i - 1]!.x, points[i]!.y - points[i - 1]!.y)
  }
  return length
}

function chordParameters(points: readonly Vec2[]): Float64Array {
  const parameters = new Float64Array(points.length)
  for (let i = 1; i < points.length; i++) {
    parameters[i] = parameters[i - 1]! + Math.hypot(points[i]!.x - points[i - 1]!.x, points[i]!.y - points[i - 1]!.y)
  }
  const total = parameters[points.length - 1]!
  // Distances of 0, 3 and 4 become 0, 0.75 and 1. Points that all coincide are spread evenly by
  // index, which avoids a division by zero.
  return parameters.map((length, index) => (total > 1e-12 ? length / total : index / (points.length - 1)))
}

/** The handles' lengths by least squares. */
function fitCubicSegment(points: readonly Vec2[], parameters: Float64Array, start: Vec2, end: Vec2): Fit {
  const [first, last] = [points[0]!, points[points.length - 1]!]
  // This is the tangents' dot product. The sums c11 and c22 leave out the tangents' squared
  // lengths, so both have to be unit vectors.
  const cross = start.x * end.x + start.y * end.y
  let [c11, c12, c22, x1, x2] = [0, 0, 0, 0, 0]
  points.forEach(({ x, y }, index) => {
    const u = parameters[index]!
    const s = 1 - u
    const [b0, b1, b2, b3] = [s * s * s, 3 * u * s * s, 3 * u * u * s, u * u * u]
    // What is left for the handles to make up once each inner control point sits on its end.
    const restX = x - (first.x * (b0 + b1) + last.x * (b2 + b3))
    const restY = y - (first.y * (b0 + b1) + last.y * (b2 + b3))
    c11 += b1 * b1
    c12 += b1 * b2 * cross
    c22 += b2 * b2
    x1 += b1 * (start.x * restX + start.y * restY)
    x2 += b2 * (end.x * restX + end.y * restY)
  })
  const determinant = c11 * c22 - c12 * c12
  const isSolvable = Math.abs(determinant) > 1e-12
  let lengths = isSolvable ? [(c22 * x1 - c12 * x2) / determinant, (c11 * x2 - c12 * x1) / determinant] : [0, 0]
  const chord = Math.hypot(last.x - first.x, last.y - first.y)
  // Handles that are longer than the line itself would lead the curve past its end and back.
  const isSound = lengths.every((length) => length > 1e-6) && lengths[0]! + lengths[1]! <= lengthOf(points)
  // Also covers the unsolvable case, whose zero lengths fail the test above.
  if (!isSound) lengths = [chord / 3, chord / 3]
  const [a, b] = [lengths[0]!, lengths[1]!]
  const cubic: Cubic = [
    first,
    { x: first.x + start.x * a, y: first.y + start.y * a },
    { x: last.x + end.x * b, y: last.y + end.y * b },
    last,
  ]
  return { cubic, ...worstPoint(points, parameters, cubic) }
}

function worstPoint(points: readonly Vec2[], parameters: Float64Array, cubic: Cubic): { error: number; worst: number } {
  let [error, worst] = [0, 0]
  // The ends are skipped because the curve passes through them exactly.
  for (let i = 1; i < points.length - 1; i++) {
    const { x, y } = cubicPoint(cubic, parameters[i]!)
    const distance = Math.hypot(x - points[i]!.x, y - points[i]!.y)
    if (distance > error) [error, worst] = [distance, i]
  }
  return { error, worst }
}

/** One Newton step towards the curve's nearest place to each point. */
function improvedParameters(points: readonly Vec2[], parameters: Float64Array, cubic: Cubic): Float64Array {
  const improved = parameters.slice()
  for (let i = 1; i < points.length - 1; i++) {
    const u = parameters[i]!
    const at = cubicPoint(cubic, u)
    const [dx, dy] = [at.x - points[i]!.x, at.y - points[i]!.y]
    const first = cubicDerivative(cubic, u)
    const second = secondDerivative(cubic, u)
    const denominator = first.x * first.x + first.y * first.y + dx * second.x + dy * second.y
    const moved = Math.abs(denominator) < 1e-12 ? u : u - (dx * first.x + dy * first.y) / denominator
    // Compares with the neighbour that has already moved, so parameters can't swap order, and the
    // cap keeps inner ones below 1.
    improved[i] = Math.min(1 - 1e-6, Math.max(improved[i - 1]! + 1e-6, moved))
  }
  return improved
}

function secondDerivative([p0, p1, p2, p3]: Cubic, t: number): Vec2 {
  const along = (a: number, b: number, c: number, d: number) => 6 * ((1 - t) * (c - 2 * b + a) + t * (d - 2 * c + b))
  return { x: along(p0.x, p1.x, p2.x, p3.x), y: along(p0.y, p1.y, p2.y, p3.y) }
}
