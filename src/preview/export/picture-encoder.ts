import type { PictureReply, PictureRequest } from './picture-encoding.worker.ts'

interface Waiting {
  resolve: (file: Blob) => void
  reject: (reason: Error) => void
}

/**
 * Makes files of pictures in a thread of its own: a large one takes seconds, in which the page has to answer, and the
 * page itself only encodes when it has nothing else to do. Whoever creates it closes it.
 */
export class PictureEncoder {
  readonly #worker = new Worker(new URL('./picture-encoding.worker.ts', import.meta.url), { type: 'module' })
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0

  constructor() {
    this.#worker.onmessage = ({ data }: MessageEvent<PictureReply>) => {
      const { resolve, reject } = this.#waiting.get(data.id)!
      this.#waiting.delete(data.id)
      if ('file' in data) resolve(data.file)
      else reject(new Error(data.error))
    }
    this.#worker.onerror = () => {
      for (const { reject } of this.#waiting.values()) reject(new Error('Could not encode frame'))
      this.#waiting.clear()
    }
  }

  /** The picture is closed. */
  encode(picture: ImageBitmap, format: Omit<PictureRequest, 'id' | 'picture'>): Promise<Blob> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
      this.#worker.postMessage({ id, picture, ...format } satisfies PictureRequest, [picture])
    })
  }

  close(): void {
    this.#worker.terminate()
  }
}

/** Takes the picture off a surface, and makes a PNG file of it. */
export async function encodePngAside(
  surface: OffscreenCanvas,
  format: Pick<PictureRequest, 'width' | 'height' | 'colorSpace'>,
): Promise<Blob> {
  const encoder = new PictureEncoder()
  const encoding = { type: 'image/png' }
  try {
    return await encoder.encode(surface.transferToImageBitmap(), { ...format, encoding })
  } catch (cause) {
    throw new Error('Could not encode PNG', { cause })
  } finally {
    encoder.close()
  }
}
