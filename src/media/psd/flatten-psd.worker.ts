/*
 * Reads the composite picture saved in a Photoshop document, brings it to 8 bits a channel and
 * answers with an encoded picture or an error message. Layers are neither decoded nor drawn, so a
 * document without a composite fails.
 */
import { initializeCanvas, readPsd, type PixelArray } from 'ag-psd'

export type FlattenedPsd = { picture: Blob } | { error: string }

/** Most documents have 8 bits a channel; others are brought there. */
function toBytes(pixels: PixelArray): Uint8ClampedArray<ArrayBuffer> {
  // 65535 / 257 is exactly 255, so full 16-bit values stay full.
  if (pixels instanceof Uint16Array) return Uint8ClampedArray.from(pixels, (value) => value / 257)
  // Deep documents hold light, not shades.
  const shade = (value: number, index: number) => 255 * (index % 4 === 3 ? value : Math.max(0, value) ** (1 / 2.2))
  // A colour of 0.5 becomes about 186 by the gamma curve, while an alpha of 0.5, each fourth
  // value, stays linear at 128. Negative colours are raised to 0 first, as their fractional power
  // would be NaN.
  return pixels instanceof Float32Array ? Uint8ClampedArray.from(pixels, shade) : Uint8ClampedArray.from(pixels)
}

// The library needs a way to make image data; its canvas maker throws because only pixels are
// wanted.
initializeCanvas(
  () => {
    throw new Error('Pictures are read as pixels.')
  },
  (width, height) => new ImageData(width, height),
)

async function flatten(file: Blob): Promise<Blob> {
  const options = { skipLayerImageData: true, skipThumbnail: true, skipLinkedFilesData: true, useImageData: true }
  const { imageData } = readPsd(await file.arrayBuffer(), { ...options, imageResourcesWhitelist: [] })
  if (!imageData) throw new Error('This PSD has no saved composite image to flatten.')
  const { width, height, data } = imageData
  const canvas = new OffscreenCanvas(width, height)
  canvas.getContext('2d')!.putImageData(new ImageData(toBytes(data), width, height), 0, 0)
  // Without options this encodes as PNG, which loses nothing and keeps transparency.
  return canvas.convertToBlob()
}

self.onmessage = ({ data }: MessageEvent<Blob>) => {
  flatten(data).then(
    (picture) => self.postMessage({ picture } satisfies FlattenedPsd),
    (error: unknown) => {
      const message = (error instanceof Error && error.message) || 'The Photoshop document could not be decoded.'
      self.postMessage({ error: message } satisfies FlattenedPsd)
    },
  )
}
