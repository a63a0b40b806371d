import type { Affine2D } from '../../../document/records/geometry-types.ts'

/** Pairs of x and y, mapped into another space. */
export function mapPlaces([a, b, c, d, e, f]: Affine2D, places: Float32Array): Float32Array {
  const mapped = new Float32Array(places.length)
  for (let at = 0; at < places.length; at += 2) {
    const x = places[at]!
    const y = places[at + 1]!
    mapped[at] = a * x + c * y + e
    mapped[at + 1] = b * x + d * y + f
  }
  return mapped
}
