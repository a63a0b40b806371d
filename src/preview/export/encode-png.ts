import type { PngReply, PngRequest } from './png-encoding.worker.ts'

/**
 * Takes the picture off a surface, and makes a PNG file of it in a thread of its own: a large one takes seconds, in which
 * the page has to answer.
 */
export async function encodePngAside(surface: OffscreenCanvas, format: Omit<PngRequest, 'picture'>): Promise<Blob> {
  const worker = new Worker(new URL('./png-encoding.worker.ts', import.meta.url), { type: 'module' })
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<PngReply>) => {
        if ('file' in data) resolve(data.file)
        else reject(new Error(data.error))
      }
      worker.onerror = () => reject(new Error('Could not encode PNG'))
      const picture = surface.transferToImageBitmap()
      worker.postMessage({ picture, ...format } satisfies PngRequest, [picture])
    })
  } finally {
    worker.terminate()
  }
}
