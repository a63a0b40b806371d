/*
 * Copies a painted raster into an 8-bit target of the shared bench and reads that back, so a test
 * can ask for colours by layer coordinates.
 */
import type { ContentRaster } from '../compositor/raster/raster-types.ts'
import { PASS_HEAD_GLSL } from '../gpu/pass-glsl.ts'
import { bytesAt, passBench } from './pass-bench.ts'

const COPY = `${PASS_HEAD_GLSL}
void main() { outColor = texture(uTex0, gl_FragCoord.xy / U_SIZE.xy); }
`

/** Reads a painted picture by the pixels of its layer, as four bytes. */
export function readRaster(raster: ContentRaster | null) {
  if (!raster) throw new Error('Nothing was painted')
  const { pass, read, target } = passBench()
  const { width, height, center = { x: 0, y: 0 } } = raster
  const output = target(width, height)
  const uniforms = new Float32Array(32)
  // `COPY` reads slots 8 and 9 as `U_SIZE.xy`.
  uniforms.set([width, height], 8)
  pass(output, COPY, COPY, uniforms, [raster.texture])
  const picture = read(output)
  output.delete()
  // With `center` 0, 0 and a width of 100, x = -50 is column 0, and x = 50 throws a RangeError.
  const at = (x: number, y: number) =>
    bytesAt(picture, Math.floor(x - center.x + width / 2), Math.floor(y - center.y + height / 2))
  return { at, alpha: (x: number, y: number) => at(x, y)[3]! }
}
