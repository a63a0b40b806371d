import { takeDecodedExrImage } from './exr-handoff.ts'
import { decodeExrInPool } from './exr-pool.ts'
import type { ExrImage } from './exr-types.ts'

/** A whole EXR picture, for `setExrLoader`; one that was just imported need not be decoded again. */
export async function loadExrImage(url: string): Promise<ExrImage> {
  return takeDecodedExrImage(url) ?? decodeExrInPool(await (await fetch(url)).blob())
}
