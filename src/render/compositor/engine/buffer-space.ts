import { applyAffine2D, invertAffine2D, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, EVERYWHERE, growBounds, mapBounds } from '../../../document/geometry/bounds.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { Quad } from '../../gpu/gpu-types.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import type { DrawScope } from './engine-context.ts'

// From a layer's pixels to those of the buffer that is being drawn, and back.

type Space = Pick<DrawScope, 'resScale' | 'groupMatrix' | 'padOffset'>

/** The buffer of a composition, at the top as well as nested. */
export function scaledSize({ width, height }: Pick<Composition, 'width' | 'height'>, resScale: number) {
  return { width: Math.max(1, Math.round(width * resScale)), height: Math.max(1, Math.round(height * resScale)) }
}

/** From composition pixels to buffer pixels, by scale alone. */
export function scaledMatrix({ resScale }: Pick<Space, 'resScale'>, matrix: Affine2D): Affine2D {
  if (resScale === 1) return matrix
  const [a, b, c, d, e, f] = matrix
  return [a * resScale, b * resScale, c * resScale, d * resScale, e * resScale, f * resScale]
}

/** For a matrix into the pixels of the composition being drawn: the same into the buffer's. */
export function bufferMatrix(space: Space, matrix: Affine2D): Affine2D {
  const inComp = space.groupMatrix ? multiplyAffine2D(space.groupMatrix, matrix) : matrix
  const scaled = scaledMatrix(space, inComp)
  if (!space.padOffset) return scaled
  const [a, b, c, d, e, f] = scaled
  return [a, b, c, d, e + space.padOffset.x, f + space.padOffset.y]
}

/** In pixels: what is read round those that are seen. */
const READ_AROUND = 2

/** The part of a layer's plane that the buffer shows, in layer pixels. */
export function seenBounds(scope: Pick<DrawScope, 'width' | 'height'> & Space, matrix: Affine2D): Bounds {
  const toLayer = invertAffine2D(bufferMatrix(scope, matrix))
  const buffer = { minX: 0, minY: 0, maxX: scope.width, maxY: scope.height }
  return toLayer ? mapBounds(toLayer, growBounds(buffer, READ_AROUND, READ_AROUND)) : EVERYWHERE
}

const NOWHERE: Affine2D = [0, 0, 0, 0, 0, 0]

/** For the matrix slots of a pass; zeros when the layer is flattened to a line or a point. */
export function inverseForPass(matrix: Affine2D): Affine2D {
  const [a, b, c, d, e, f] = matrix
  const determinant = a * d - b * c
  const smallest = 1e-12 * (Math.abs(a * d) + Math.abs(b * c))
  if (!Number.isFinite(determinant) || Math.abs(determinant) <= smallest) return NOWHERE
  return [
    d / determinant,
    -b / determinant,
    -c / determinant,
    a / determinant,
    (c * f - d * e) / determinant,
    (b * e - a * f) / determinant,
  ]
}

/** The box round a layer's rectangle, in the pixels that the matrix leads to. */
function mappedBounds(matrix: Affine2D, center: Vec2, width: number, height: number): Rect {
  const middle = applyAffine2D(matrix, center)
  const [a, b, c, d] = matrix
  const w = Math.abs(a * width) + Math.abs(c * height)
  const h = Math.abs(b * width) + Math.abs(d * height)
  return { x: middle.x - w / 2, y: middle.y - h / 2, w, h }
}

/** The buffer's pixels that a layer's rectangle touches, with one more on each side for smooth edges. */
export function footprintOf(
  { width, height }: Pick<DrawScope, 'width' | 'height'>,
  layerToBuffer: Affine2D,
  rect: { center: Vec2; width: number; height: number },
): Rect | null {
  return touchedPixels(mappedBounds(layerToBuffer, rect.center, rect.width, rect.height), width, height, 1)
}

/** In pixels: what is nearer to the border of a pixel lies on it. */
const ON_BORDER = 1e-3

/** Whether the sides of a layer run along those of the buffer. */
export function isUpright([a, b, c, d]: Affine2D): boolean {
  return Math.min(Math.abs(b) + Math.abs(c), Math.abs(a) + Math.abs(d)) < 1e-9
}

/** In pixels; beyond that, GPUs place the sides of a triangle too coarsely. */
const FARTHEST_CORNER = 2 ** 14

/** GPUs place corners on a grid that is at least so fine, and what they interpolate from there moves along. */
const CORNER_GRID = 16

/** A layer's rectangle in the buffer, a pixel larger to all sides. Undefined where its footprint is as good. */
export function quadOf(
  layerToBuffer: Affine2D,
  { width, height, center = { x: 0, y: 0 } }: { width: number; height: number; center?: Vec2 },
): Quad | undefined {
  if (isUpright(layerToBuffer)) return undefined
  const [a, b, c, d] = inverseForPass(layerToBuffer)
  const half = { x: width / 2 + Math.hypot(a, c), y: height / 2 + Math.hypot(b, d) }
  const corners = [-1, 1].flatMap((down) =>
    [-1, 1].map((right) => {
      const { x, y } = applyAffine2D(layerToBuffer, { x: center.x + right * half.x, y: center.y + down * half.y })
      return { x: Math.round(x * CORNER_GRID) / CORNER_GRID, y: Math.round(y * CORNER_GRID) / CORNER_GRID }
    }),
  )
  return corners.every(({ x, y }) => Math.abs(x) + Math.abs(y) < FARTHEST_CORNER) ? corners : undefined
}

/** The pixels that an opaque rectangle round a layer's origin touches, and those that it is known to fill. */
export function opaqueFootprint(
  buffer: Pick<DrawScope, 'width' | 'height'>,
  layerToBuffer: Affine2D,
  size: { width: number; height: number },
): { region: Rect | null; opaque: Rect | null } {
  const center = { x: 0, y: 0 }
  if (!isUpright(layerToBuffer))
    return { region: footprintOf(buffer, layerToBuffer, { center, ...size }), opaque: null }
  const bounds = mappedBounds(layerToBuffer, center, size.width, size.height)
  return {
    region: touchedPixels(bounds, buffer.width, buffer.height, -ON_BORDER),
    opaque: touchedPixels(bounds, buffer.width, buffer.height, ON_BORDER - 1),
  }
}

/** Where the corner of a picture lies in the buffer, if each of its texels falls on one pixel. */
export function alignedCorner(
  texelToBuffer: Affine2D,
  { width, height }: { width: number; height: number },
): Vec2 | null {
  const [a, b, c, d, e, f] = texelToBuffer
  const corner = { x: Math.round(e), y: Math.round(f) }
  const offX = Math.abs(a - 1) * width + Math.abs(c) * height + Math.abs(e - corner.x)
  const offY = Math.abs(b) * width + Math.abs(d - 1) * height + Math.abs(f - corner.y)
  return offX < ON_BORDER && offY < ON_BORDER ? corner : null
}
