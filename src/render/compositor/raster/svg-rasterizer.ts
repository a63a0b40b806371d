import { bytesToBase64 } from '../../../base/base64.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { SOFTWARE_CANVAS } from '../../content/raster/raster-canvas.ts'

interface SvgRaster {
  /** Belongs to the caller, who closes an image bitmap after use. */
  canvas: OffscreenCanvas | ImageBitmap
  /** The image's own size. */
  width: number
  height: number
}

/** A part of a drawing in the size in which it is seen. */
export interface SvgPart {
  /** In pixels of the drawing, from its corner. */
  rect: Rect
  scale: number
}

type SvgRasterizer = (blob: Blob, isHighResolution: boolean, part?: SvgPart) => Promise<SvgRaster>

/** What is needed of the page's image element, which workers lack. */
interface ImageElement {
  src: string
  width: number
  height: number
  readonly naturalWidth: number
  readonly naturalHeight: number
  decode(): Promise<void>
}

/** Up to here drawings are enlarged, and beyond twice as much they are reduced. */
const MAX_SIDE = 4096

async function rasterizeInPage(blob: Blob, isHighResolution: boolean, part?: SvgPart): Promise<SvgRaster> {
  const { Image } = globalThis as unknown as { Image?: new () => ImageElement }
  if (!Image) throw new Error('SVG images can only be drawn with the help of the page.')
  // An image element never runs scripts and loads nothing else.
  const image = new Image()
  // From an object URL, a drawing with a foreignObject would count as foreign, and its pixels could not be read.
  image.src = `data:image/svg+xml;base64,${bytesToBase64(new Uint8Array(await blob.arrayBuffer()))}`
  await image.decode()
  const width = image.naturalWidth || image.width
  const height = image.naturalHeight || image.height
  const fitting = MAX_SIDE / Math.max(1, width, height)
  const wholeScale = Math.max(Math.min(1, 2 * fitting), Math.min(isHighResolution ? 16 : 4, fitting))
  const { rect, scale } = part ?? { rect: { x: 0, y: 0, w: width, h: height }, scale: wholeScale }
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(rect.w * scale)), Math.max(1, Math.round(rect.h * scale)))
  // Its pixels are looked through.
  const context = canvas.getContext('2d', SOFTWARE_CANVAS)
  if (!context) throw new Error('Failed to create 2d context for SVG rasterization')
  context.scale(canvas.width / rect.w, canvas.height / rect.h)
  context.drawImage(image as unknown as ImageBitmap, -rect.x, -rect.y, width, height)
  return { canvas, width: Math.max(1, width), height: Math.max(1, height) }
}

let rasterize: SvgRasterizer = rasterizeInPage

/** Workers ask the page to draw SVG images for them. */
export function setSvgRasterizer(rasterizer: SvgRasterizer): void {
  rasterize = rasterizer
}

/** An SVG image as pixels, four times as large as it is, or sixteen times, as far as that makes sense. */
export function rasterizeSvgImage(blob: Blob, isHighResolution = false, part?: SvgPart): Promise<SvgRaster> {
  return rasterize(blob, isHighResolution, part)
}
