/*
 * Reads the bytes of one sample and hands them to the decoder that its MIME text calls for, with a
 * time limit around the whole. `decode` does the work, while `decodeSequenceFrame` waits for it
 * and cleans up when the caller's signal or the timeout ends the wait.
 */
import { abortableWait } from '../../base/cooperative-tasks.ts'
import { isExrFile } from '../exr/exr-header.ts'
import { decodeExrInPool } from '../exr/exr-pool.ts'
import type { ExrImage } from '../exr/exr-types.ts'
import { withoutSrgbGamma } from '../../render/compositor/raster/png-gamma.ts'
import { decodeProResFrame } from './prores-frame.ts'
import type { MediaSample } from './quicktime-table.ts'
import { readSampleBytes, type SampleSource } from './sample-bytes.ts'
import { parseProResMime, parseUncompressedMime } from './sample-mimes.ts'
import { readUncompressedFrame } from './uncompressed-frame.ts'

const TIMEOUT_MS = 30_000

/** One sample as a picture. The caller closes a bitmap or frame. Fails with the signal's reason when stopped. */
export async function decodeSequenceFrame(
  source: SampleSource,
  sample: MediaSample,
  mime: string,
  signal: AbortSignal,
): Promise<ImageBitmap | VideoFrame | ExrImage> {
  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(new Error('Sequence frame decode timed out')), TIMEOUT_MS)
  // Whichever fires first stops the work, and its reason becomes the error.
  const either = AbortSignal.any([signal, timeout.signal])
  const work = decode(source, sample, mime, either)
  try {
    return await abortableWait(work, either)
  } catch (error) {
    // The decoders aren't all given the signal, so a picture may still arrive after the wait has
    // ended. Nobody would receive it, so it is closed here; a late failure is swallowed.
    if (either.aborted) work.then((late) => 'close' in late && late.close()).catch(() => {})
    throw error
  } finally {
    clearTimeout(timer)
  }
}

async function decode(source: SampleSource, sample: MediaSample, mime: string, signal: AbortSignal) {
  const bytes = await readSampleBytes(source, sample, signal, mime)
  const uncompressed = parseUncompressedMime(mime)
  if (uncompressed) return createImageBitmap(readUncompressedFrame(await bytes.arrayBuffer(), uncompressed))
  const proRes = parseProResMime(mime)
  if (proRes) return decodeProResFrame(new Uint8Array(await bytes.arrayBuffer()), proRes)
  if (isExrFile({ name: '', type: mime })) return decodeExrInPool(bytes, signal)
  // Whatever no earlier test claimed is left to the browser's own image decoder.
  return createImageBitmap(await withoutSrgbGamma(bytes))
}
