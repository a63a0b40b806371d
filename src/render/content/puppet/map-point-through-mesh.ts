import type { Vec2 } from '../../../document/records/value-types.ts'

/** Points this little outside of a triangle still count as on its edge. */
const SLACK = 1e-6

/**
 * Where a point of one pose of a mesh lies in another: at the same place of the first triangle that holds it. Null
 * beside the mesh.
 */
export function mapPointThroughMesh(
  to: ArrayLike<number>,
  from: ArrayLike<number>,
  tris: ArrayLike<number>,
  x: number,
  y: number,
): Vec2 | null {
  for (let k = 0; k < tris.length; k += 3) {
    const a = 2 * tris[k]!
    const b = 2 * tris[k + 1]!
    const c = 2 * tris[k + 2]!
    const bx = from[b]! - from[a]!
    const by = from[b + 1]! - from[a + 1]!
    const cx = from[c]! - from[a]!
    const cy = from[c + 1]! - from[a + 1]!
    const determinant = bx * cy - by * cx
    if (Math.abs(determinant) < 1e-12) continue
    const px = x - from[a]!
    const py = y - from[a + 1]!
    const u = (px * cy - py * cx) / determinant
    const v = (bx * py - by * px) / determinant
    if (u < -SLACK || v < -SLACK || u + v > 1 + SLACK) continue
    const along = (axis: 0 | 1) =>
      to[a + axis]! + u * (to[b + axis]! - to[a + axis]!) + v * (to[c + axis]! - to[a + axis]!)
    return { x: along(0), y: along(1) }
  }
  return null
}
