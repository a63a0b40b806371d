import { BLEND_MODE_CODES, type BlendMode } from '../../../document/records/layer-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../engine/frame-types.ts'
import { PASS_HEAD_GLSL } from '../gpu/pass-glsl.ts'
import { containsPixels } from '../gpu/pixel-rect.ts'
import { BLEND_FUNCTIONS_GLSL } from './blend-functions-glsl.ts'
import { packSlots } from './pass-uniforms.ts'

// Straight alpha in and out. A blend mode counts only as far as something lies below the layer.
const OVER_GLSL = `${BLEND_FUNCTIONS_GLSL}
vec4 over(vec4 src, vec4 dst, vec3 blended) {
  vec3 color = mix(src.rgb, blended, dst.a);
  float a = src.a + dst.a * (1.0 - src.a);
  return vec4(a > 1e-5 ? (color * src.a + dst.rgb * dst.a * (1.0 - src.a)) / a : vec3(0.0), a);
}
`

// uTex0 the layer, uTex1 what lies below; 20 opacity, 21 blend code.
const COMPOSITE_FRAG = `${PASS_HEAD_GLSL}${OVER_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 src = texelFetch(uTex0, at, 0);
  vec4 dst = texelFetch(uTex1, at, 0);
  float code = U_PARAMS0.y;
  float a = src.a * U_PARAMS0.x;
  if (code > 25.5) {
    // Dissolve keeps or drops whole pixels; the opacity is the share that is kept.
    src.a = a > dissolveHash(gl_FragCoord.xy) ? src.a : 0.0;
    code = 0.0;
  } else {
    src.a = a;
  }
  outColor = over(src, dst, blendColors(src.rgb, dst.rgb, code));
}
`

// uTex0 the processed picture, uTex1 the original, uTex2 where the adjustment applies; 20 opacity, 21 blend code.
const ADJUSTMENT_MIX_FRAG = `${PASS_HEAD_GLSL}${OVER_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 src = texelFetch(uTex0, at, 0);
  vec4 dst = texelFetch(uTex1, at, 0);
  float w = clamp(U_PARAMS0.x * texelFetch(uTex2, at, 0).a, 0.0, 1.0);
  float code = U_PARAMS0.y;
  if (code < 0.5) {
    // Weighted by alpha, so that transparent pixels lend no colour.
    float a = mix(dst.a, src.a, w);
    outColor = vec4(a > 1e-5 ? mix(dst.rgb * dst.a, src.rgb * src.a, w) / a : vec3(0.0), a);
    return;
  }
  float covered = src.a * dst.a;
  src.a = covered * w;
  if (code > 25.5) {
    src.a = src.a > dissolveHash(gl_FragCoord.xy) ? covered : 0.0;
    code = 0.0;
  }
  outColor = over(src, dst, blendColors(src.rgb, dst.rgb, code));
}
`

export interface CompositeJob {
  layer: RenderTarget
  /** What lies below the layer, at least where that is drawn. */
  backdrop: WebGLTexture
  output: RenderTarget
  opacity?: number
  mode?: BlendMode
  /** What the layer has drawn, by default. */
  region?: Rect | null
}

/** Draws a layer over what lies below it into another target. */
export function runComposite(pass: RunPass, job: CompositeJob): void {
  const uniforms = packSlots({ 20: job.opacity ?? 1, 21: BLEND_MODE_CODES[job.mode ?? 'normal'] ?? 0 })
  const { layer, region = layer.drawn } = job
  const source = containsPixels(layer.drawn, region) ? layer.drawnTexture : layer.texture
  pass(job.output, 'composite', COMPOSITE_FRAG, uniforms, [source, job.backdrop], { region })
}

export interface AdjustmentMixJob {
  processed: RenderTarget
  original: WebGLTexture
  coverage: RenderTarget
  output: RenderTarget
  opacity: number
  mode: BlendMode
  region?: Rect | null
}

/** Lets an adjustment layer's processed picture show where the layer covers the original. */
export function runAdjustmentMix(pass: RunPass, job: AdjustmentMixJob): void {
  const uniforms = packSlots({ 20: job.opacity, 21: BLEND_MODE_CODES[job.mode] ?? 0 })
  const inputs = [job.processed.texture, job.original, job.coverage.texture]
  pass(job.output, 'adjustment-mix', ADJUSTMENT_MIX_FRAG, uniforms, inputs, { region: job.region })
}
