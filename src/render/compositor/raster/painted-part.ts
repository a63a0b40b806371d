import { type Bounds, intersectBounds, moveBounds } from '../../../document/geometry/bounds.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { Canvas2D } from '../../content/raster/canvas-paths.ts'
import { fittingScale, MAX_RASTER_SIZE, prepareRaster, type resetCanvas } from '../../content/raster/raster-canvas.ts'
import type { ContentRaster, PixelGrid } from './raster-types.ts'

/** A part is so many times as long as what is seen, so that it stays in use as the layer moves. */
const ROOM_TO_MOVE = 2
/** The same for parts that would have too many pixels then, as while the picture is zoomed into. */
const LEAST_ROOM_TO_MOVE = 1.25
const ROOMY_PIXELS = 2 ** 22

interface WholePicture {
  width: number
  height: number
  /** Where the layer's origin lies, from the picture's corner. */
  origin: Vec2
}

function isAnySeen({ width, height, origin }: WholePicture, seen: Bounds): boolean {
  const inPicture = moveBounds(seen, origin.x, origin.y)
  return intersectBounds(inPicture, { minX: 0, minY: 0, maxX: width, maxY: height }) !== null
}

/**
 * What is painted of a layer's picture, in layer pixels: all of it, of one that is too long for a raster only what is
 * seen and some room round that, and of one that lies beside the frame next to nothing.
 */
export class PaintedPart {
  /** From the picture's corner. */
  readonly rect: Rect
  /** Pixels of the raster per layer pixel. */
  readonly scale: number
  readonly isSeen: boolean
  readonly #whole: WholePicture

  /** `seen`: at least what the frame shows of the layer, from its origin. */
  constructor(whole: WholePicture, seen: Bounds, { scale: wantedScale, offset }: PixelGrid) {
    const { minX, minY, maxX, maxY } = moveBounds(seen, whole.origin.x, whole.origin.y)
    const isSeen = isAnySeen(whole, seen)
    const pixel = 1 / wantedScale
    // The pixels at both ends may reach beyond the picture.
    const longest = (MAX_RASTER_SIZE - 1) / wantedScale
    const fits = Math.max(whole.width, whole.height) <= longest
    const sizeWith = (room: number) => {
      if (!isSeen) return { width: Math.min(whole.width, pixel), height: Math.min(whole.height, pixel) }
      if (fits) return { width: whole.width, height: whole.height }
      const lengthOf = (seenLength: number, length: number) =>
        Math.min(length, Math.max(LEAST_ROOM_TO_MOVE * seenLength, Math.min(longest, room * seenLength)))
      return { width: lengthOf(maxX - minX, whole.width), height: lengthOf(maxY - minY, whole.height) }
    }
    const roomy = sizeWith(ROOM_TO_MOVE)
    const isRoomy = roomy.width * roomy.height * wantedScale ** 2 <= ROOMY_PIXELS
    const { width, height } = isRoomy ? roomy : sizeWith(LEAST_ROOM_TO_MOVE)
    const scale = fittingScale(wantedScale, width, height)
    // Pixels of another scale can't lie on those of a buffer.
    const corner =
      offset && scale === wantedScale
        ? { x: offset.x - whole.origin.x * scale, y: offset.y - whole.origin.y * scale }
        : null
    /** Both ends of a part lie between two pixels. */
    const spanOf = (
      seenMiddle: number,
      part: number,
      length: number,
      cornerAt = 0,
    ): [start: number, length: number] => {
      if (part === length && !corner) return [0, length]
      const [first, end] = [Math.floor(cornerAt), Math.ceil(length * scale + cornerAt)]
      const pixels = part === length ? end - first : Math.round(part * scale)
      const start = Math.min(end - pixels, Math.floor((seenMiddle - part / 2) * scale + cornerAt))
      return [(Math.max(first, start) - cornerAt) / scale, pixels / scale]
    }
    const [x, w] = spanOf((minX + maxX) / 2, width, whole.width, corner?.x)
    const [y, h] = spanOf((minY + maxY) / 2, height, whole.height, corner?.y)
    this.#whole = whole
    this.isSeen = isSeen
    this.scale = scale
    this.rect = { x, y, w, h }
  }

  /** Whether it will do for a frame that shows this of the layer. */
  shows(seen: Bounds): boolean {
    if (!isAnySeen(this.#whole, seen)) return true
    if (!this.isSeen) return false
    const { rect } = this
    const { origin, width, height } = this.#whole
    const { minX, minY, maxX, maxY } = moveBounds(seen, origin.x, origin.y)
    // Beyond the sides of the whole picture there is nothing to be seen.
    const has = (from: number, to: number, start: number, part: number, length: number) =>
      part === length || ((start <= 0 || from >= start) && (start + part >= length - 1e-6 || to <= start + part))
    return has(minX, maxX, rect.x, rect.w, width) && has(minY, maxY, rect.y, rect.h, height)
  }

  /** Makes the canvas ready for drawing the whole picture from its corner. Answers the size of the part in pixels. */
  prepare(canvas: Canvas2D, reset?: typeof resetCanvas) {
    const { x, y, w, h } = this.rect
    const pixels = prepareRaster(canvas, w, h, this.scale, reset)
    canvas.translate(-x, -y)
    return pixels
  }

  /** Where it lies on the layer. */
  get place(): Omit<ContentRaster, 'texture'> {
    const { x, y, w, h } = this.rect
    const { origin } = this.#whole
    return { width: w, height: h, center: { x: x + w / 2 - origin.x, y: y + h / 2 - origin.y } }
  }
}
