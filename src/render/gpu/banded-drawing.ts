import type { Steps } from '../../base/cooperative-tasks.ts'
import type { Rect } from '../../document/records/value-types.ts'
import { countDrawnPixels, expectSlowWork, gpuWork } from './gpu-work.ts'

/** So much an ordinary GPU does in well under a second; drivers stop whatever takes longer than two. */
const MOST_READS = 128 * 1024 * 1024
/** What a pixel of an ordinary pass reads. */
const ORDINARY_READS = 16
/** The GPU draws blocks of 2 × 2 pixels. */
const BLOCK = 2

/**
 * Draws a region in bands when its pixels read so many texels that the driver might take one draw for a hang. Between
 * them the GPU may catch up and the frame be stopped; bands that take long are followed by smaller ones. The pixels are
 * those of one draw.
 */
export function* drawInBands(
  gl: WebGL2RenderingContext,
  region: Rect,
  readsPerPixel: number,
  draw: (band: Rect) => void,
): Steps<void> {
  if (region.w * region.h * readsPerPixel <= MOST_READS) return draw(region)
  expectSlowWork(gl)
  const bottom = region.y + region.h
  for (let band = { ...region, h: 0 }; band.y + band.h < bottom;) {
    const reads = Math.min(MOST_READS, ORDINARY_READS * gpuWork(gl).pixelLimit)
    const rows = Math.max(1, Math.floor(reads / readsPerPixel / region.w / BLOCK)) * BLOCK
    const y = band.y + band.h
    band = { ...region, y, h: Math.min(rows, bottom - y) }
    draw(band)
    gl.flush()
    countDrawnPixels(gl, band.w, band.h * Math.max(0, readsPerPixel / ORDINARY_READS - 1))
    yield
  }
}
