import { uploadFloatTexture, uploadImageTexture } from '../../gpu/texture-uploads.ts'
import { withoutSrgbGamma } from './png-gamma.ts'
import { rasterizeSvgImage, type SvgPart } from './svg-rasterizer.ts'

/** A decoded EXR picture: linear light, four floats a pixel, the top row first. */
interface ExrPicture {
  width: number
  height: number
  data: Float32Array
}

type ExrLoader = (url: string) => Promise<ExrPicture>

let loadExr: ExrLoader | null = null

/** EXR files are decoded by the media code, which lends its loader once per thread. */
export function setExrLoader(loader: ExrLoader): void {
  loadExr = loader
}

/** A picture on its way to the GPU. */
export interface DecodedImage {
  /** The image's own size, however many pixels are uploaded. */
  width: number
  height: number
  isLinear: boolean
  isOpaque: boolean
  uploadedWidth: number
  uploadedHeight: number
  upload(gl: WebGL2RenderingContext, texture: WebGLTexture): void
  close(): void
}

function closePicture(picture: ImageBitmap | OffscreenCanvas): void {
  if (picture instanceof ImageBitmap) picture.close()
}

/** Looking through more would keep the thread too long. */
const MOST_PIXELS_CHECKED = 4096 * 2304
const ROWS_AT_ONCE = 32

/** In strips: of most pictures with transparency the first one tells. */
function isOpaque(picture: ImageBitmap | OffscreenCanvas): boolean {
  const { width, height } = picture
  if (width * height > MOST_PIXELS_CHECKED) return false
  const context = new OffscreenCanvas(width, ROWS_AT_ONCE).getContext('2d', { willReadFrequently: true })
  if (!context) return false
  context.globalCompositeOperation = 'copy'
  for (let top = 0; top < height; top += ROWS_AT_ONCE) {
    context.drawImage(picture, 0, -top)
    const { data } = context.getImageData(0, 0, width, Math.min(ROWS_AT_ONCE, height - top))
    for (let index = 3; index < data.length; index += 4) if (data[index] !== 255) return false
  }
  return true
}

function imageOf(picture: ImageBitmap | OffscreenCanvas, width: number, height: number): DecodedImage {
  return {
    width,
    height,
    isLinear: false,
    isOpaque: isOpaque(picture),
    uploadedWidth: picture.width,
    uploadedHeight: picture.height,
    upload: (gl, texture) => uploadImageTexture(gl, texture, picture),
    close: () => closePicture(picture),
  }
}

async function fetchBlob(url: string): Promise<Blob> {
  const response = await fetch(url)
  if (!response.ok) throw new Error(`The image could not be read (${response.status}).`)
  return response.blob()
}

async function decodeExr(url: string): Promise<DecodedImage> {
  if (!loadExr) throw new Error('EXR images cannot be decoded here.')
  const { width, height, data } = await loadExr(url)
  return {
    width,
    height,
    isLinear: true,
    isOpaque: false,
    uploadedWidth: width,
    uploadedHeight: height,
    upload: (gl, texture) => uploadFloatTexture(gl, texture, width, height, data),
    close() {},
  }
}

/** A wide map may have a longer side than a square one. */
const MOST_PIXELS = 8192 ** 2

async function decodeRaster(blob: Blob, maxSide: number): Promise<DecodedImage> {
  const bitmap = await createImageBitmap(await withoutSrgbGamma(blob), { premultiplyAlpha: 'premultiply' })
  const { width, height } = bitmap
  const scale = Math.min(maxSide / Math.max(width, height), Math.sqrt(MOST_PIXELS / (width * height)))
  if (scale >= 1) return imageOf(bitmap, width, height)
  try {
    const reduced = await createImageBitmap(bitmap, {
      premultiplyAlpha: 'premultiply',
      resizeWidth: Math.max(1, Math.round(width * scale)),
      resizeHeight: Math.max(1, Math.round(height * scale)),
      resizeQuality: 'high',
    })
    return imageOf(reduced, width, height)
  } finally {
    bitmap.close()
  }
}

/** A part of a vector image, which the caller closes. */
export async function decodeVectorPart(url: string, part: SvgPart): Promise<Pick<DecodedImage, 'upload' | 'close'>> {
  const { canvas } = await rasterizeSvgImage(await fetchBlob(url), false, part)
  return { upload: (gl, texture) => uploadImageTexture(gl, texture, canvas), close: () => closePicture(canvas) }
}

interface DecodeOptions {
  isExr: boolean
  /** For vector images that are drawn larger than they are. */
  isHighResolution: boolean
  /** Of a texture. Larger images are reduced, except EXR. */
  maxSide: number
}

/** The caller closes the result. */
export async function decodeImage(url: string, options: DecodeOptions): Promise<DecodedImage> {
  if (options.isExr) return decodeExr(url)
  const blob = await fetchBlob(url)
  if (blob.type !== 'image/svg+xml') return decodeRaster(blob, options.maxSide)
  const { canvas, width, height } = await rasterizeSvgImage(blob, options.isHighResolution)
  return imageOf(canvas, width, height)
}
