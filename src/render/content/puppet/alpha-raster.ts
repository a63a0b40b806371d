import { applyAffine2D, invertLayerMatrix } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { AlphaTest } from './puppet-types.ts'

/** The alpha of a layer's picture, one byte a pixel. */
export interface AlphaRaster {
  data: Uint8Array
  width: number
  height: number
  /** From the layer's pixels to the raster's. */
  matrix: Affine2D
}

const MOST_PIXELS_A_SIDE = 1536

/** How large the raster of a picture is, which may be smaller. */
export function puppetAnalysisSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, MOST_PIXELS_A_SIDE / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** Between the middles of pixels alpha goes over smoothly; beyond the raster there is none. */
export function alphaTestOf({ data, width, height, matrix: [a, b, c, d, e, f] }: AlphaRaster): AlphaTest {
  return (layerX, layerY) => {
    const x = a * layerX + c * layerY + e
    const y = b * layerX + d * layerY + f
    if (!(x >= 0 && x < width && y >= 0 && y < height)) return 0
    const column = Math.floor(x - 0.5)
    const row = Math.floor(y - 0.5)
    const s = x - 0.5 - column
    const t = y - 0.5 - row
    const left = column < 0 ? 0 : column
    const right = column + 1 < width ? column + 1 : width - 1
    const top = (row < 0 ? 0 : row) * width
    const bottom = (row + 1 < height ? row + 1 : height - 1) * width
    const above = data[top + left]! * (1 - s) + data[top + right]! * s
    const below = data[bottom + left]! * (1 - s) + data[bottom + right]! * s
    return (above * (1 - t) + below * t) / 255
  }
}

/** The same for rasters that would make the same mesh. */
export function alphaSignature({ data, width, height, matrix }: AlphaRaster): string {
  const words = new Uint32Array(data.buffer, data.byteOffset, data.length >> 2)
  let hash = 2166136261
  for (let at = 0; at < words.length; at++) hash = Math.imul(hash ^ words[at]!, 16777619) ^ (hash >>> 15)
  for (let at = words.length << 2; at < data.length; at++) hash = Math.imul(hash ^ data[at]!, 16777619)
  return [hash, width, height, ...matrix].join(' ')
}

/** The box round everything visible, in the layer's pixels, with one pixel of the raster more on each side. */
export function visibleBox(raster: AlphaRaster): Rect | null {
  const pixels = visiblePixels(raster)
  const inverse = pixels && invertLayerMatrix(raster.matrix)
  if (!pixels || !inverse) return null
  const [left, top, right, bottom] = pixels
  const corners = [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ].map(([x, y]) => applyAffine2D(inverse, { x: x!, y: y! }))
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}

function visiblePixels({ data, width, height }: AlphaRaster): [number, number, number, number] | null {
  let [left, right, top, bottom] = [width, -1, -1, -1]
  for (let row = 0; row < height; row++) {
    const start = row * width
    let first = 0
    while (first < width && data[start + first] === 0) first++
    if (first === width) continue
    let last = width - 1
    while (data[start + last] === 0) last--
    left = Math.min(left, first)
    right = Math.max(right, last)
    if (top < 0) top = row
    bottom = row
  }
  return right < 0 ? null : [left - 1, top - 1, right + 2, bottom + 2]
}
