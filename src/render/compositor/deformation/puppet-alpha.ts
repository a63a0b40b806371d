import type { Steps } from '../../../base/cooperative-tasks.ts'
import { multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { type AlphaRaster, puppetAnalysisSize } from '../../content/puppet/alpha-raster.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import { readPixels } from '../../gpu/read-pixels.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import type { EffectSource } from '../engine/engine-parts.ts'

// uTex0 a picture; 20, 21 its pixels for each of the raster's. Writes the alpha of four pixels in a row.
const PACK_ALPHA_FRAG = `${PASS_HEAD_GLSL}
float alphaAt(float column) {
  vec2 at = vec2(column + 0.5, gl_FragCoord.y) * U_PARAMS0.xy;
  return texture(uTex0, at / vec2(textureSize(uTex0, 0))).a;
}
void main() {
  float first = floor(gl_FragCoord.x) * 4.0;
  outColor = vec4(alphaAt(first), alphaAt(first + 1.0), alphaAt(first + 2.0), alphaAt(first + 3.0));
}
`

/** The alpha of a layer's source. Waits for the GPU. */
export function* readPuppetAlpha(engine: EngineContext, { target, matrix }: EffectSource): Steps<AlphaRaster> {
  const size = puppetAnalysisSize(target.width, target.height)
  const columns = Math.ceil(size.width / 4)
  const [scaleX, scaleY] = [target.width / size.width, target.height / size.height]
  const data = new Uint8Array(4 * columns * size.height)
  const raster: AlphaRaster = {
    data,
    width: 4 * columns,
    height: size.height,
    matrix: multiplyAffine2D([1 / scaleX, 0, 0, 1 / scaleY, 0, 0], matrix),
  }
  const { drawn } = target
  const region =
    drawn &&
    touchedPixels(
      { x: drawn.x / scaleX / 4, y: drawn.y / scaleY, w: drawn.w / scaleX / 4, h: drawn.h / scaleY },
      columns,
      size.height,
      1,
    )
  if (!region) return raster
  const packed = engine.targets.acquire(columns, size.height, 'rgba8')
  try {
    const uniforms = packSlots({ 20: [scaleX, scaleY] })
    engine.pass(packed, 'pack-alpha', PACK_ALPHA_FRAG, uniforms, [target.texture], { region })
    yield
    // Whole rows, so that they stand where they belong.
    const rows = data.subarray(4 * columns * region.y, 4 * columns * (region.y + region.h))
    readPixels(engine.gl, packed, { x: 0, y: region.y, w: columns, h: region.h }, rows)
    return raster
  } finally {
    engine.targets.release(packed)
  }
}
