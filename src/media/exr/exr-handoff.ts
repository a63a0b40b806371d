import type { ExrImage } from './exr-types.ts'

const MAX_BYTES = 256 * 1024 * 1024
const KEPT_MS = 60_000

const images = new Map<string, { image: ExrImage; timer: ReturnType<typeof setTimeout> }>()
let bytes = 0

/** Keeps a picture that import has just decoded for the compositor, which asks for it by the same address. */
export function stashDecodedExrImage(url: string, image: ExrImage): void {
  discardStashedExrImage(url)
  const size = image.data.byteLength
  if (size > MAX_BYTES) return
  for (const oldest of images.keys()) {
    if (bytes + size <= MAX_BYTES) break
    discardStashedExrImage(oldest)
  }
  images.set(url, { image, timer: setTimeout(() => discardStashedExrImage(url), KEPT_MS) })
  bytes += size
}

export function takeDecodedExrImage(url: string): ExrImage | undefined {
  const image = images.get(url)?.image
  discardStashedExrImage(url)
  return image
}

export function discardStashedExrImage(url: string): void {
  const stashed = images.get(url)
  if (!stashed) return
  clearTimeout(stashed.timer)
  images.delete(url)
  bytes -= stashed.image.data.byteLength
}
