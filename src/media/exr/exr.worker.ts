/*
 * Decodes the blob of each message and answers under its id, with error text on failure.
 */
import { decodeExr } from './exr-decode.ts'
import type { ExrWorkerReply, ExrWorkerRequest } from './exr-messages.ts'

self.onmessage = async ({ data: { id, blob } }: MessageEvent<ExrWorkerRequest>) => {
  try {
    const image = await decodeExr(new Uint8Array(await blob.arrayBuffer()))
    // The pixels are transferred, not copied, and can't be used here afterwards.
    self.postMessage({ id, image } satisfies ExrWorkerReply, [image.data.buffer])
  } catch (error) {
    const message = error instanceof Error ? error.message : ''
    self.postMessage({ id, error: message || 'Failed to decode EXR.' } satisfies ExrWorkerReply)
  }
}
