/*
 * Works the masks of a layer into the alpha of a pixel buffer. A raster mask is looked up pixel by
 * pixel, while a vector mask is first drawn on a canvas and its coverage read back. Both scale the
 * alpha that is already there, so with two masks a pixel keeps what both let through. The buffer
 * is changed in place and may lie anywhere in the document, so both ways shift the mask by the
 * buffer's position.
 */
import { getLayerMaskImageData, type BezierPath, type Layer, type LayerMaskData, type LayerVectorMask } from 'ag-psd'
import { clamp } from '../../base/clamp.ts'
import { toEightBitRgba, withCanvas, type PlacedPixels } from './psd-pixels.ts'

const PATH_OPERATIONS = {
  combine: 'source-over',
  subtract: 'destination-out',
  intersect: 'destination-in',
  exclude: 'xor',
} as const

const rasterMaskOf = ({ mask }: Layer) => (mask && !mask.disabled ? mask : null)

/** Null too when the pixels or the raster mask show the outline already. */
function vectorMaskOf(layer: Layer): LayerVectorMask | null {
  const { vectorMask } = layer
  // Applying the outline a second time would thin out its soft edges.
  const isDrawn = rasterMaskOf(layer)?.fromVectorData || layer.vectorFill
  return vectorMask && !vectorMask.disable && !isDrawn ? vectorMask : null
}

export const hasEnabledMask = (layer: Layer): boolean => Boolean(rasterMaskOf(layer) ?? vectorMaskOf(layer))

export function hasFeatheredMask(layer: Layer): boolean {
  const mask = rasterMaskOf(layer)
  return Boolean(mask?.userMaskFeather || mask?.vectorMaskFeather)
}

/** Takes from the alpha of `pixels` what the layer's masks hide. */
export async function applyPsdMasks(pixels: PlacedPixels, layer: Layer): Promise<void> {
  const raster = rasterMaskOf(layer)
  if (raster) applyRasterMask(pixels, layer, raster)
  const vector = vectorMaskOf(layer)
  if (vector) await applyVectorMask(pixels, vector)
}

function applyRasterMask({ data, width, height, left, top }: PlacedPixels, layer: Layer, mask: LayerMaskData) {
  const picture = getLayerMaskImageData(layer)
  const values = picture && toEightBitRgba(picture.data, true)
  // Without a picture the size is zero, so every pixel counts as outside and the missing values
  // are not read.
  const { width: maskWidth = 0, height: maskHeight = 0 } = picture ?? {}
  const origin = mask.positionRelativeToLayer ? layer : {}
  // Turns a column of the buffer into one of the mask. With the buffer at 100 and the mask at 90
  // the shift is 10, so column 0 reads mask column 10.
  const shiftX = left - (mask.left ?? 0) - (origin.left ?? 0)
  const shiftY = top - (mask.top ?? 0) - (origin.top ?? 0)
  const density = clamp(mask.userMaskDensity ?? 1, 0, 1)
  const outside = mask.defaultColor ?? 255
  for (let y = 0; y < height; y++) {
    const maskY = y + shiftY
    for (let x = 0; x < width; x++) {
      const maskX = x + shiftX
      const isInside = maskX >= 0 && maskX < maskWidth && maskY >= 0 && maskY < maskHeight
      const value = isInside ? values![(maskY * maskWidth + maskX) * 4]! : outside
      const alpha = (y * width + x) * 4 + 3
      // Density weakens the mask: an alpha of 200 under a mask value of 0 becomes 50 at a density
      // of 0.75, and 0 at full density. A value of 255 leaves the alpha alone at any density.
      data[alpha] = Math.round(data[alpha]! * (1 - density + (density * value) / 255))
    }
  }
}

function applyVectorMask(pixels: PlacedPixels, mask: LayerVectorMask): Promise<void> {
  const { data, width, height, left, top } = pixels
  return withCanvas(pixels, (context) => {
    // Comes before the translation, so that it covers the whole buffer, and before the first
    // shape, which may cut from it.
    if (mask.fillStartsWithAllPixels) context.fillRect(0, 0, width, height)
    context.translate(-left, -top)
    for (const shape of shapesOf(mask.paths)) {
      // The first path of a shape speaks for all its paths. The index is sound because shapesOf
      // starts a list just when it has a path to put in.
      const { operation = 'combine', fillRule } = shape[0]!
      context.globalCompositeOperation = PATH_OPERATIONS[operation]
      context.beginPath()
      for (const path of shape) trace(context, path)
      context.fill(fillRule === 'even-odd' ? 'evenodd' : 'nonzero')
    }
    const coverage = context.getImageData(0, 0, width, height).data
    for (let alpha = 3; alpha < data.length; alpha += 4) {
      // A coverage of 64 takes an alpha of 200 to 50; inverted, it counts as 191 and gives 150.
      data[alpha] = Math.round((data[alpha]! * (mask.invert ? 255 - coverage[alpha]! : coverage[alpha]!)) / 255)
    }
  })
}

/** A path without an operation goes on with the shape before it, as the hole of an "O" does. */
function shapesOf(paths: readonly BezierPath[]): BezierPath[][] {
  const shapes: BezierPath[][] = []
  for (const path of paths) {
    if (path.open || path.knots.length === 0) continue
    // Paths marked combine, unmarked and subtract give two shapes: the first two paths together,
    // then the third.
    if (path.operation || shapes.length === 0) shapes.push([])
    shapes.at(-1)!.push(path)
  }
  return shapes
}

type KnotPoints = [inX: number, inY: number, x: number, y: number, outX: number, outY: number]

function trace(context: OffscreenCanvasRenderingContext2D, { knots }: BezierPath) {
  const points = knots.map((knot) => knot.points as KnotPoints)
  for (const [index, [, , x, y, outX, outY]] of points.entries()) {
    // The remainder leads the last knot back to the first, so the closing stretch is a curve as
    // well. Each curve leaves by its knot's out handle and arrives by the next one's in handle.
    const [inX, inY, nextX, nextY] = points[(index + 1) % points.length]!
    if (index === 0) context.moveTo(x, y)
    context.bezierCurveTo(outX, outY, inX, inY, nextX, nextY)
  }
  context.closePath()
}
