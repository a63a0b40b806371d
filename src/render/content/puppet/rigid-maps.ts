/** Sums from which the best rotation between two sets of ways follows: of their dot and of their cross products. */
export function writeRotation(
  cosines: Float64Array,
  sines: Float64Array,
  index: number,
  dot: number,
  cross: number,
): void {
  const length = Math.sqrt(dot * dot + cross * cross)
  const isClear = length > 1e-12
  cosines[index] = isClear ? dot / length : 1
  sines[index] = isClear ? cross / length : 0
}

export interface PinPlaces {
  /** Pairs of x and y. */
  rest: Float64Array
  now: Float32Array
  count: number
}

/**
 * Where a point goes when it follows the pins, the nearer the more, without being stretched. Writes to `out` at
 * `index` and the next place. `weights` begin at `first`; `centroid` is the weighted middle of the pins at rest.
 */
export function mlsRigidPoint(
  { rest, now, count }: PinPlaces,
  weights: ArrayLike<number>,
  first: number,
  centroid: { x: number; y: number },
  point: { x: number; y: number },
  out: Float32Array | Float64Array,
  index: number,
): void {
  let x = 0
  let y = 0
  for (let pin = 0; pin < count; pin++) {
    const weight = weights[first + pin]!
    x += weight * now[2 * pin]!
    y += weight * now[2 * pin + 1]!
  }
  let dot = 0
  let cross = 0
  let size = 0
  for (let pin = 0; pin < count; pin++) {
    const weight = weights[first + pin]!
    if (weight === 0) continue
    const ax = rest[2 * pin]! - centroid.x
    const ay = rest[2 * pin + 1]! - centroid.y
    const bx = now[2 * pin]! - x
    const by = now[2 * pin + 1]! - y
    dot += weight * (ax * bx + ay * by)
    cross += weight * (ax * by - ay * bx)
    size += (weight * (ax * ax + ay * ay + bx * bx + by * by)) / 2
  }
  const length = Math.sqrt(dot * dot + cross * cross)
  const isClear = length > 0 && length > 1e-9 * size
  const cosine = isClear ? dot / length : 1
  const sine = isClear ? cross / length : 0
  const dx = point.x - centroid.x
  const dy = point.y - centroid.y
  out[index] = x + cosine * dx - sine * dy
  out[index + 1] = y + sine * dx + cosine * dy
}
