import { base64ToBytes, bytesToBase64 } from '../../../base/base64.ts'

/** An asset's media inside the project file. */
export interface EmbeddedMedia {
  mime: string
  /** In base64. */
  data: string
  compression?: 'gzip'
  /** In bytes, before the compression. */
  originalSize?: number
}

/** Of all media of one file together, in characters. */
export const EMBED_MEDIA_BUDGET = 48 * 1024 * 1024
const COMPRESSED_FROM_BYTES = 1024 * 1024

const bytesWithin = (budget: number) => 3 * Math.floor(budget / 4)

/** Whether the media fit as they are; most are compressed already. */
export const fitsBudget = (media: Blob, budget: number): boolean => media.size <= bytesWithin(budget)

/** Fails with a sentence when the media don't fit what is left of the budget. */
export async function embedAssetMedia(media: Blob, assetName: string, budget: number): Promise<EmbeddedMedia> {
  const limit = bytesWithin(budget)
  const tooLarge = () =>
    new Error(
      `“${assetName}” is too large to embed in this project. The project was not saved. Link the media from disk in the desktop app or use a smaller file.`,
    )
  const isCompressible = media.size >= COMPRESSED_FROM_BYTES && typeof CompressionStream === 'function'
  const compressed = isCompressible
    ? await readLimited(media.stream().pipeThrough(new CompressionStream('gzip')), limit, tooLarge)
    : null
  const isSmaller = compressed !== null && compressed.length < media.size
  if (!isSmaller && media.size > limit) throw tooLarge()
  const bytes = isSmaller ? compressed : new Uint8Array(await media.arrayBuffer())
  return {
    mime: media.type,
    data: bytesToBase64(bytes),
    ...(isSmaller && { compression: 'gzip', originalSize: media.size }),
  }
}

/** Gives up as soon as more comes than is allowed, so that nothing huge is ever held. */
async function readLimited(stream: ReadableStream<Uint8Array>, limit: number, failure: () => Error) {
  const parts: Uint8Array[] = []
  let length = 0
  for (const reader = stream.getReader(); ;) {
    const { done, value } = await reader.read()
    if (done) break
    length += value.length
    if (length > limit) {
      await reader.cancel().catch(() => {})
      throw failure()
    }
    parts.push(value)
  }
  const whole = new Uint8Array(length)
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}

export async function restoreEmbeddedMedia({ mime, data, compression, originalSize }: EmbeddedMedia): Promise<Blob> {
  if (compression !== undefined && compression !== 'gzip') {
    throw new Error('This project uses an unsupported media compression format.')
  }
  const type = mime || 'application/octet-stream'
  const bytes = base64ToBytes(data)
  if (!compression) return new Blob([bytes], { type })
  if (typeof DecompressionStream !== 'function') {
    throw new Error('This build cannot decompress embedded project media.')
  }
  if (!Number.isSafeInteger(originalSize) || originalSize! < 0) throw new Error('The embedded media size is invalid.')
  const stream = new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip'))
  const media = await readLimited(stream, originalSize!, () => new Error('The embedded media size is incorrect.'))
  if (media.length !== originalSize) throw new Error('The embedded media is incomplete.')
  return new Blob([media], { type })
}
