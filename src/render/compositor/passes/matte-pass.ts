import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'

// uTex0 the layer with straight alpha, uTex1 the matte; 20 inverted, 21 the matte's opacity, 22 by luminance.
const MATTE_FRAG = `${PASS_HEAD_GLSL}
void main() {
  vec4 layer = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  // Masks may be painted smaller than the buffer.
  vec4 matte = texture(uTex1, gl_FragCoord.xy / vec2(textureSize(uTex0, 0)));
  float luma = clamp(dot(matte.rgb, vec3(0.2126, 0.7152, 0.0722)), 0.0, 1.0);
  float a = matte.a * mix(1.0, luma, U_PARAMS0.z) * U_PARAMS0.y;
  outColor = vec4(layer.rgb, layer.a * mix(a, 1.0 - a, U_PARAMS0.x));
}
`

interface MatteJob {
  layer: RenderTarget
  matte: WebGLTexture
  output: RenderTarget
  inverted?: boolean
  opacity?: number
  byLuminance?: boolean
  /** Within what is drawn of the layer, which is the default. */
  region?: Rect | null
}

/** Keeps a layer's colour and multiplies its alpha by a matte or mask. */
export function runMatte(pass: RunPass, job: MatteJob): void {
  const uniforms = packSlots({ 20: [job.inverted ? 1 : 0, job.opacity ?? 1, job.byLuminance ? 1 : 0] })
  pass(job.output, 'matte', MATTE_FRAG, uniforms, [job.layer.drawnTexture, job.matte], {
    region: job.region === undefined ? job.layer.drawn : job.region,
  })
}
