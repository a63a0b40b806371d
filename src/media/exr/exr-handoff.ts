import { ByteBudgetCache } from '../shared/byte-budget-cache.ts'
import type { ExrImage } from './exr-types.ts'

const MAX_BYTES = 256 * 1024 * 1024
const KEPT_MS = 60_000

interface Stashed {
  image: ExrImage
  timer: ReturnType<typeof setTimeout>
}

const images = new ByteBudgetCache<string, Stashed>(MAX_BYTES, ({ timer }) => clearTimeout(timer))

/** Keeps a picture that import has just decoded for the compositor, which asks for it by the same address. */
export function stashDecodedExrImage(url: string, image: ExrImage): void {
  const timer = setTimeout(() => images.delete(url), KEPT_MS)
  if (!images.set(url, { image, timer }, image.data.byteLength)) clearTimeout(timer)
}

export function takeDecodedExrImage(url: string): ExrImage | undefined {
  const image = images.get(url)?.image
  images.delete(url)
  return image
}

export function discardStashedExrImage(url: string): void {
  images.delete(url)
}
