import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { COVERAGE_GLSL, PASS_HEAD_GLSL, TO_LOCAL_GLSL } from '../../gpu/pass-glsl.ts'
import { intersectPixels } from '../../gpu/pixel-rect.ts'

// uTex0 an effect's output, straight; 0 to 5 buffer to layer, 20, 21 the rectangle's centre, 22, 23 its size.
const CLIP_RECT_FRAG = `${PASS_HEAD_GLSL}${TO_LOCAL_GLSL}${COVERAGE_GLSL}
void main() {
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  outColor = vec4(c.rgb, c.a * coverage(toLocal(gl_FragCoord.xy) - U_PARAMS0.xy, U_PARAMS0.zw));
}
`

/** Cuts an effect's output back to a rectangle of the layer, whose pixels lie within the footprint. */
export function runClipRect(
  pass: RunPass,
  source: RenderTarget,
  output: RenderTarget,
  uniforms: PassUniforms,
  footprint: Rect | null = source.drawn,
): void {
  const region = intersectPixels(source.drawn, footprint)
  pass(output, 'fx-clip-rect', CLIP_RECT_FRAG, uniforms, [source.drawnTexture], { region })
}
