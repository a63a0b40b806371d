import { errorMessage } from '../../base/error-message.ts'

export interface PictureRequest {
  id: number
  picture: ImageBitmap
  width: number
  height: number
  colorSpace: PredefinedColorSpace
  encoding: ImageEncodeOptions
}

export type PictureReply = { id: number } & ({ file: Blob } | { error: string })

/** Scales each picture it's sent, and writes it as a file. */
self.onmessage = async ({ data }: MessageEvent<PictureRequest>) => {
  const { id, picture, width, height, colorSpace, encoding } = data
  const reply = (message: PictureReply) => self.postMessage(message)
  try {
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d', { colorSpace })
    if (!context) throw new Error('Could not create a 2D canvas')
    context.imageSmoothingQuality = 'high'
    context.drawImage(picture, 0, 0, width, height)
    picture.close()
    reply({ id, file: await canvas.convertToBlob(encoding) })
  } catch (error) {
    reply({ id, error: errorMessage(error) })
  }
}
