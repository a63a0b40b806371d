import { errorMessage } from '../../base/error-message.ts'

export interface PngRequest {
  picture: ImageBitmap
  width: number
  height: number
  colorSpace: PredefinedColorSpace
}

export type PngReply = { file: Blob } | { error: string }

/** Scales the one picture it's sent, and writes it as a PNG file. */
self.onmessage = async ({ data }: MessageEvent<PngRequest>) => {
  const { picture, width, height, colorSpace } = data
  const reply = (message: PngReply) => self.postMessage(message)
  try {
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d', { colorSpace })
    if (!context) throw new Error('Could not create a 2D canvas')
    context.imageSmoothingQuality = 'high'
    context.drawImage(picture, 0, 0, width, height)
    picture.close()
    reply({ file: await canvas.convertToBlob({ type: 'image/png' }) })
  } catch (error) {
    reply({ error: errorMessage(error) })
  }
}
