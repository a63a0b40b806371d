import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { countDrawnPixels } from './gpu-work.ts'

/** So much a slow GPU does in well under a second; drivers stop whatever takes longer than two. */
const READS_OF_A_BAND = 128 * 1024 * 1024
/** What a pixel of an ordinary pass reads. */
const ORDINARY_READS = 16

/**
 * Draws a region in bands when its pixels read so many texels that the driver might take one draw for a hang. Between
 * them the GPU may catch up and the frame be stopped. The pixels are those of one draw.
 */
export function* drawInBands(
  gl: WebGL2RenderingContext,
  region: Rect,
  readsPerPixel: number,
  draw: (band: Rect) => void,
): Steps<void> {
  const bands = Math.min(region.h, Math.ceil((region.w * region.h * readsPerPixel) / READS_OF_A_BAND))
  if (!(bands > 1)) return draw(region)
  const height = Math.ceil(region.h / bands)
  for (let top = 0; top < region.h; top += height) {
    const band = { ...region, y: region.y + top, h: Math.min(height, region.h - top) }
    draw(band)
    gl.flush()
    countDrawnPixels(gl, band.w, band.h * Math.max(0, readsPerPixel / ORDINARY_READS - 1))
    yield
  }
}
