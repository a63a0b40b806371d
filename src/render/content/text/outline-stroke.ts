import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { context2D } from '../raster/raster-canvas.ts'
import type { PlacedWords } from './placed-words.ts'
import type { TextCanvas } from './text-types.ts'

// The letters of variable fonts are made of contours that overlap, and the canvas strokes every one of them. It gives
// no access to them, so what lies deeper in the filled letter than the stroke reaches is erased from its pixels.

/** Pixels by which the stroke may be deeper than it should, so that its own smooth edge is left alone. */
const SLACK = 0.25
/** Pixels with less alpha have the letter's edge in them. */
const FILLED = 240

let worksheet: OffscreenCanvasRenderingContext2D | null = null
let strokeSheet: OffscreenCanvasRenderingContext2D | null = null

type StrokeHalf = 'inside' | 'outside'

/**
 * Strokes the outline of the text alone, with the font, stroke and transform of a canvas of `size` pixels. With
 * `half`, only what lies on that side of it. `cover` is the alpha with which the letters are then filled.
 */
export function strokeTextOutline(
  canvas: TextCanvas,
  size: Vec2,
  placed: PlacedWords,
  half: StrokeHalf | null,
  cover: number,
): void {
  const { words, y } = placed
  const box = strokedPixels(canvas, size, placed)
  if (!box) return
  worksheet ??= context2D(new OffscreenCanvas(1, 1))
  const sheet = sheetLike(worksheet, canvas, box)
  for (const { text, x } of words) sheet.fillText(text, x, y)
  const filled = sheet.getImageData(0, 0, box.w, box.h)
  const { a, b, c, d } = canvas.getTransform()
  // Where letters are stretched, the stroke is as wide as the longer axis makes it.
  const scale = (Math.hypot(a + d, b - c) + Math.hypot(a - d, b + c)) / 2
  if (half === 'outside') keepOutside(filled, cover)
  else keepRim(filled, (canvas.lineWidth / 2) * scale, half === 'inside')
  sheet.putImageData(filled, 0, 0)
  sheet.globalCompositeOperation = 'source-in'
  if (words.length === 1) {
    sheet.strokeText(words[0]!.text, words[0]!.x, y)
  } else {
    // Each word by itself would erase the others.
    sheet.resetTransform()
    sheet.drawImage(strokedWords(canvas, box, placed), 0, 0)
  }
  canvas.save()
  canvas.resetTransform()
  canvas.drawImage(sheet.canvas, box.x, box.y)
  canvas.restore()
}

function strokedWords(canvas: TextCanvas, box: Rect, { words, y }: PlacedWords): OffscreenCanvas {
  strokeSheet ??= context2D(new OffscreenCanvas(1, 1))
  const sheet = sheetLike(strokeSheet, canvas, box)
  for (const { text, x } of words) sheet.strokeText(text, x, y)
  return sheet.canvas
}

/** The canvas's pixels that the stroke can touch; null when there are none. */
function strokedPixels(canvas: TextCanvas, size: Vec2, { words, y }: PlacedWords): Rect | null {
  const reach = canvas.lineWidth / 2 + 1
  const matrix = canvas.getTransform()
  const corners = words.flatMap(({ text, x }) => {
    const ink = canvas.measureText(text)
    return [x - ink.actualBoundingBoxLeft - reach, x + ink.actualBoundingBoxRight + reach].flatMap((cornerX) =>
      [y - ink.actualBoundingBoxAscent - reach, y + ink.actualBoundingBoxDescent + reach].map((cornerY) =>
        matrix.transformPoint({ x: cornerX, y: cornerY }),
      ),
    )
  })
  const [xs, ys] = [corners.map((corner) => corner.x), corners.map((corner) => corner.y)]
  const left = Math.max(0, Math.floor(Math.min(...xs)) - 1)
  const top = Math.max(0, Math.floor(Math.min(...ys)) - 1)
  const w = Math.min(size.x, Math.ceil(Math.max(...xs)) + 1) - left
  const h = Math.min(size.y, Math.ceil(Math.max(...ys)) + 1) - top
  return w > 0 && h > 0 ? { x: left, y: top, w, h } : null
}

/** Empties the sheet and makes it a part of the given canvas, which draws text as that does. */
export function sheetLike(
  sheet: OffscreenCanvasRenderingContext2D,
  canvas: TextCanvas,
  { x, y, w, h }: Rect,
): OffscreenCanvasRenderingContext2D {
  Object.assign(sheet.canvas, { width: w, height: h })
  sheet.reset()
  const { a, b, c, d, e, f } = canvas.getTransform()
  sheet.setTransform(a, b, c, d, e - x, f - y)
  const { font, fontKerning, fontVariantCaps, letterSpacing, direction, textAlign, textBaseline, textRendering } =
    canvas
  const { strokeStyle, lineWidth, lineJoin, lineCap, miterLimit } = canvas
  sheet.setLineDash(canvas.getLineDash())
  Object.assign(sheet, { font, fontKerning, fontVariantCaps, letterSpacing, direction, textAlign, textBaseline })
  sheet.textRendering = textRendering
  return Object.assign(sheet, { strokeStyle, lineWidth, lineJoin, lineCap, miterLimit })
}

/** Turns the picture of filled letters into a mask of all round them, without a gap at their smooth edges. */
function keepOutside({ data }: ImageData, cover: number): void {
  for (let alpha = 3; alpha < data.length; alpha += 4) {
    const filled = data[alpha]! / 255
    data[alpha] = filled === 1 ? 0 : (255 * (1 - filled)) / (1 - filled * cover)
  }
}

/** Turns the picture of filled letters into a mask of where a stroke that reaches so deep into them may show. */
function keepRim(picture: ImageData, reach: number, isInside: boolean): void {
  const { data } = picture
  const depths = edgeDistances(picture)
  for (let pixel = 0; pixel < depths.length; pixel++) {
    const kept = Math.min(1, Math.max(0, reach + 0.5 + SLACK - depths[pixel]!))
    data[4 * pixel + 3] = kept * (isInside ? data[4 * pixel + 3]! : 255)
  }
}

/** For each filled pixel, how far its middle is from the edge; 0 for the others. Neighbours pass on their nearest. */
function edgeDistances({ data, width, height }: ImageData): Float32Array {
  const distances = new Float32Array(width * height)
  const nearest = new Int32Array(width * height)
  for (let pixel = 0; pixel < nearest.length; pixel++) {
    const isFilled = data[4 * pixel + 3]! >= FILLED
    nearest[pixel] = isFilled ? -1 : pixel
    if (isFilled) distances[pixel] = Infinity
  }
  const ask = (x: number, y: number, otherX: number, otherY: number) => {
    if (otherX < 0 || otherX >= width || otherY < 0 || otherY >= height) return
    const pixel = y * width + x
    const edge = nearest[otherY * width + otherX]!
    if (edge < 0 || edge === nearest[pixel]) return
    const dx = (edge % width) - x
    const dy = Math.floor(edge / width) - y
    // The alpha of a pixel tells where in it the edge runs.
    const distance = Math.sqrt(dx * dx + dy * dy) + data[4 * edge + 3]! / 255 - 0.5
    if (distance >= distances[pixel]!) return
    distances[pixel] = distance
    nearest[pixel] = edge
  }
  for (const step of [1, -1]) {
    for (let y = step > 0 ? 0 : height - 1; y >= 0 && y < height; y += step) {
      for (let x = 0; x < width; x++) {
        if (distances[y * width + x] === 0) continue
        ask(x, y, x - 1, y)
        for (let dx = -1; dx <= 1; dx++) ask(x, y, x + dx, y - step)
      }
      for (let x = width - 1; x >= 0; x--) if (distances[y * width + x] !== 0) ask(x, y, x + 1, y)
    }
  }
  return distances
}
