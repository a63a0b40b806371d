import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'

/** Places in buffer pixels, as pairs of x and y. */
export interface DeformedMesh {
  /** Where in the picture each vertex takes its colour. */
  rest: Float32Array
  /** Where it is drawn. */
  places: Float32Array
  tris: Uint16Array | Uint32Array
  /** Otherwise, what lies outside of the mesh at rest stays where it is. */
  coversAll: boolean
}

/** Pixels round what is drawn that smoothing still reads. */
const MARGIN = 1

/** The triangles that show a part of the picture, and the pixels of the buffer in which they may lie. */
export function shownTriangles(
  { rest, places, tris }: Pick<DeformedMesh, 'rest' | 'places' | 'tris'>,
  { drawn }: Pick<RenderTarget, 'drawn'>,
  { width, height }: { width: number; height: number },
): { tris: DeformedMesh['tris']; region: Rect | null } {
  const shown = tris.slice()
  let count = 0
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity]
  const area = drawn ?? { x: 0, y: 0, w: 0, h: 0 }
  const [left, top] = [area.x - MARGIN, area.y - MARGIN]
  const [right, bottom] = [area.x + area.w + MARGIN, area.y + area.h + MARGIN]
  for (let k = 0; k < tris.length && drawn; k += 3) {
    const a = 2 * tris[k]!
    const b = 2 * tris[k + 1]!
    const c = 2 * tris[k + 2]!
    if (Math.max(rest[a]!, rest[b]!, rest[c]!) < left || Math.min(rest[a]!, rest[b]!, rest[c]!) > right) continue
    if (Math.max(rest[a + 1]!, rest[b + 1]!, rest[c + 1]!) < top) continue
    if (Math.min(rest[a + 1]!, rest[b + 1]!, rest[c + 1]!) > bottom) continue
    shown[count++] = tris[k]!
    shown[count++] = tris[k + 1]!
    shown[count++] = tris[k + 2]!
    minX = Math.min(minX, places[a]!, places[b]!, places[c]!)
    minY = Math.min(minY, places[a + 1]!, places[b + 1]!, places[c + 1]!)
    maxX = Math.max(maxX, places[a]!, places[b]!, places[c]!)
    maxY = Math.max(maxY, places[a + 1]!, places[b + 1]!, places[c + 1]!)
  }
  const region = count > 0 ? touchedPixels({ x: minX, y: minY, w: maxX - minX, h: maxY - minY }, width, height) : null
  return { tris: shown.subarray(0, count), region }
}
