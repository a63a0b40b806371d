import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { sharpenGridSize } from '../catalogue/quality.ts'
import { gaussianBlur } from './gaussian-blur.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms, toHdrVariant } from './pass-conventions.ts'

/**
 * meanAround: the colour around a pixel and, as alpha, how much of its surroundings the layer covers. `radius` is twice
 * the sigma, in buffer pixels, and the end of the bell. At most `side` pixels are read to each side; where that leaves
 * some out, the picture should have been smoothed before.
 */
const SHARPENING_GLSL = `float luma(vec3 c) { return dot(c, vec3(0.2126, 0.7152, 0.0722)); }
vec4 meanAround(sampler2D picture, float radius, float side) {
  float spacing = max(1.0, ceil(radius / side));
  int count = int(ceil(radius / spacing));
  float weights[10];
  for (int k = 0; k <= count; k++) {
    weights[k] = 0.0;
    // The bell is smooth; its weights between pixels go to both neighbours.
    for (float i = -side; i <= side; i++) {
      float at = i / side;
      weights[k] += exp(-2.0 * at * at) * max(0.0, 1.0 - abs(float(k) - at * radius / spacing));
    }
  }
  ivec2 here = ivec2(gl_FragCoord.xy);
  ivec2 last = textureSize(picture, 0) - 1;
  vec4 sum = vec4(0.0);
  float all = 0.0;
  for (int y = -count; y <= count; y++) {
    for (int x = -count; x <= count; x++) {
      float weight = weights[abs(x)] * weights[abs(y)];
      sum += premultiplied(texelFetch(picture, clamp(here + ivec2(x, y) * int(spacing), ivec2(0), last), 0)) * weight;
      all += weight;
    }
  }
  return sum.a > 1e-5 ? vec4(sum.rgb / sum.a, sum.a / all) : vec4(texelFetch(picture, here, 0).rgb, 0.0);
}
// Nothing is sharpened where the surroundings hang over the layer's edge.
float insideOf(float coverage) { return smoothstep(0.75, 0.99, coverage); }
float gate(float detail, float threshold) {
  return threshold <= 1e-5 ? 1.0 : smoothstep(0.5 * threshold, threshold, abs(detail));
}
`

function sharpenPass(key: string, body: string, rest: Pick<EffectPass, 'uniforms'> & Partial<EffectPass>): EffectPass {
  const glsl = `${EFFECT_PRELUDE_GLSL}${SHARPENING_GLSL}${body}`
  return {
    key,
    glsl,
    ...(body.includes('COLOR_HDR') ? { hdrGlsl: toHdrVariant(glsl) } : {}),
    staysWithin: () => true,
    ...rest,
  }
}

// 20 the percentage of detail that is added. Only the lightness changes.
const SHARPEN_FRAG = `void main() {
  vec4 here = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  vec4 mean = meanAround(uTex0, max(bufferPx(1.0), 1e-3), 2.0);
  float detail = luma(here.rgb) - luma(mean.rgb);
  fragColor = vec4(clamp(here.rgb + detail * U_PARAMS0.x * 0.01 * insideOf(mean.a), 0.0, 1.0), here.a);
}
`

export const SHARPEN_PASS = sharpenPass('sharpen', SHARPEN_FRAG, {
  uniforms: (params) => packUniforms((slots) => (slots[20] = asNumber(params['amount']))),
  isNeutral: (params) => Math.abs(asNumber(params['amount'])) < 0.1,
})

// uTex1 the picture before it was smoothed. 20 the percentage of detail, 21 the radius in composition pixels, 22 the
// threshold of 255, 23 works on each colour, 24 how many pixels are read to each side.
const UNSHARP_FRAG = `uniform sampler2D uTex1;
void main() {
  vec4 here = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  vec4 mean = meanAround(uTex0, max(bufferPx(U_PARAMS0.y), 1e-3), clamp(floor(U_PARAMS1.x), 1.0, 8.0));
  float threshold = U_PARAMS0.z / 255.0;
  vec3 detail = here.rgb - mean.rgb;
  if (U_PARAMS0.w < 0.5) detail = vec3(luma(detail));
  vec3 added = detail * vec3(gate(detail.r, threshold), gate(detail.g, threshold), gate(detail.b, threshold));
  fragColor = vec4(clamp(here.rgb + added * U_PARAMS0.x * 0.01 * insideOf(mean.a), 0.0, 1.0), here.a);
}
`

/** Smooths a picture of which only a grid with so many points to each side will be read. */
function smoothedForGrid(
  radiusOf: (params: EvaluatedParams) => number,
  isUnused: (params: EvaluatedParams) => boolean,
) {
  return gaussianBlur((params) => {
    const side = sharpenGridSize(params['quality'])
    const radius = radiusOf(params)
    return { radius: radius > side && !isUnused(params) ? radius / side : 0, quality: params['quality'] }
  })
}

const isWithoutAmount = (params: EvaluatedParams) => Math.abs(asNumber(params['amount'])) < 0.1

export const UNSHARP_MASK_PASSES: readonly EffectPass[] = [
  ...smoothedForGrid((params) => asNumber(params['radius']), isWithoutAmount),
  sharpenPass('unsharp', UNSHARP_FRAG, {
    uniforms: (params) =>
      packUniforms((slots) => {
        const numbers = ['amount', 'radius', 'threshold', 'mode'].map((id) => asNumber(params[id]))
        slots.set([...numbers, sharpenGridSize(params['quality'])], 20)
      }),
    needsOriginal: true,
    isNeutral: isWithoutAmount,
    readsPerPixel: (slots) => (2 * slots[24]! + 1) ** 2,
  }),
]

// uTex1 the picture before it was smoothed. 20 to 22 the percentages of fine, medium and coarse detail; 23 scales their
// radii of 1, 2.5 and 6 composition pixels; 24 the threshold of 255; 25 how many pixels are read to each side.
const DETAIL_FRAG = `uniform sampler2D uTex1;
void main() {
  vec4 here = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  float scale = bufferPx(max(U_PARAMS0.w, 1e-3));
  float threshold = U_PARAMS1.x / 255.0;
  vec4 fine = meanAround(uTex1, max(scale, 1e-3), 8.0);
  vec4 medium = meanAround(uTex1, max(2.5 * scale, 1e-3), 8.0);
  vec4 coarse = meanAround(uTex0, max(6.0 * scale, 1e-3), clamp(floor(U_PARAMS1.y), 1.0, 8.0));
  vec4 lumas = vec4(luma(here.rgb), luma(fine.rgb), luma(medium.rgb), luma(coarse.rgb));
  vec3 bands = lumas.xyz - lumas.yzw;
  vec3 gates = vec3(gate(bands.x, threshold), gate(bands.y, threshold), gate(bands.z, threshold));
  vec3 inside = vec3(insideOf(fine.a), insideOf(min(fine.a, medium.a)), insideOf(min(medium.a, coarse.a)));
  fragColor = vec4(clamp(here.rgb + dot(bands * gates * inside, U_PARAMS0.xyz * 0.01), 0.0, 1.0), here.a);
}
`

const isWithoutBands = (params: EvaluatedParams) =>
  ['fine', 'medium', 'coarse'].every((id) => Math.abs(asNumber(params[id])) < 0.1)

export const DETAIL_PASSES: readonly EffectPass[] = [
  ...smoothedForGrid((params) => 6 * asNumber(params['scale'], 1), isWithoutBands),
  sharpenPass('detail', DETAIL_FRAG, {
    uniforms: (params) =>
      packUniforms((slots) => {
        const numbers = ['fine', 'medium', 'coarse', 'scale', 'threshold'].map((id) => asNumber(params[id]))
        slots.set([...numbers, sharpenGridSize(params['quality'])], 20)
      }),
    needsOriginal: true,
    isNeutral: isWithoutBands,
    readsPerPixel: (slots) => 200 + (2 * slots[25]! + 1) ** 2,
  }),
]

// uTex0 blurred within its own shape, uTex1 as it was. 20 how strongly detail shows, 21 only its lightness.
const HIGH_PASS_FRAG = `uniform sampler2D uTex1;
void main() {
  vec4 here = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  vec3 detail = here.rgb - texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0).rgb;
  if (U_PARAMS0.y > 0.5) detail = vec3(luma(detail));
  vec3 shown = 0.5 + detail * U_PARAMS0.x;
#ifndef COLOR_HDR
  shown = clamp(shown, 0.0, 1.0);
#endif
  fragColor = here.a > 0.0 ? vec4(shown, here.a) : vec4(0.0);
}
`

export const HIGH_PASS_PASSES: readonly EffectPass[] = [
  ...gaussianBlur((params) => ({
    radius: Math.max(0, asNumber(params['radius'])),
    keepsAlpha: true,
    quality: params['quality'],
  })),
  sharpenPass('high-pass-filter', HIGH_PASS_FRAG, {
    uniforms: (params) =>
      packUniforms((slots) => slots.set([asNumber(params['amount']) / 100, asNumber(params['mode'])], 20)),
    needsOriginal: true,
  }),
]
