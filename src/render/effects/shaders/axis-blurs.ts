import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { qualityScale } from '../catalogue/quality.ts'
import { DITHERING_GLSL } from './dithering-glsl.ts'
import { BLUR_STAGES_GLSL, isSecondStageNeeded, readsOfStage, stageOf } from './gaussian-blur.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms, toHdrVariant } from './pass-conventions.ts'

// Blurs along the axes of the picture, other than the plain gaussian. All add up premultiplied colour.

const TEXEL_GLSL = `vec4 texelAt(vec2 offset) {
  ivec2 p = ivec2(gl_FragCoord.xy) + ivec2(offset);
  return texelFetch(uTex0, clamp(p, ivec2(0), textureSize(uTex0, 0) - 1), 0);
}
`

const HORIZONTAL_ONLY = 1
const VERTICAL_ONLY = 2

/** Whether the Blur Dimensions of an effect leave an axis out. */
function isAxisOff(params: EvaluatedParams, isVertical: boolean): boolean {
  return asNumber(params['dimensions']) === (isVertical ? HORIZONTAL_ONLY : VERTICAL_ONLY)
}

// 20 and 21 the radii, in composition pixels; 22 how both results meet: their mean, their sum, screened, the lighter;
// 23 keeps the alpha; 24 the quality scale. Wide blurs leave pixels out, each of them others, which no eye can follow.
const CROSS_BLUR_FRAG = `vec4 blurred(vec2 direction, float radius, float quality) {
  float sigma = 0.5 * radius;
  float reach = 3.0 * sigma;
  float spacing = max(1.0, reach / (128.0 * quality));
  float shift = spacing > 1.0 ? (pixelNoise(floor(gl_FragCoord.xy)) - 0.5) * spacing : 0.0;
  vec4 sum = premultiplied(texelAt(vec2(0.0)));
  float weights = 1.0;
  int count = int(ceil(reach / spacing));
  for (int i = 1; i <= count; i++) {
    float x = floor(float(i) * spacing + shift + 0.5);
    float weight = bell(max(x, 1.0), sigma);
    sum += (premultiplied(texelAt(direction * x)) + premultiplied(texelAt(-direction * x))) * weight;
    weights += 2.0 * weight;
  }
  return sum / weights;
}
vec4 met(vec4 h, vec4 v) {
  if (U_PARAMS0.z < 0.5) return 0.5 * (h + v);
  if (U_PARAMS0.z > 2.5) return max(h, v);
  vec4 added = h + v;
  return U_PARAMS0.z < 1.5 ? added : added - min(h, 1.0) * min(v, 1.0);
}
void main() {
  vec2 radii = bufferPx(U_PARAMS0.xy);
  vec4 here = texelAt(vec2(0.0));
  fragColor = here;
  if (max(radii.x, radii.y) < 0.01) return;
  float quality = U_PARAMS1.x > 0.0 ? U_PARAMS1.x : 1.0;
  vec4 both = met(blurred(vec2(1.0, 0.0), radii.x, quality), blurred(vec2(0.0, 1.0), radii.y, quality));
  both.a = clamp(both.a, 0.0, 1.0);
  vec4 result = straight(both);
  if (U_PARAMS0.z > 0.5 && U_PARAMS0.z < 1.5) result.rgb = min(result.rgb, 1.0);
  if (U_PARAMS0.w > 0.5) result.a = here.a;
  fragColor = dithered(result);
}
`

const CROSS_BLUR_GLSL = `${EFFECT_PRELUDE_GLSL}${DITHERING_GLSL}${BLUR_STAGES_GLSL}${TEXEL_GLSL}${CROSS_BLUR_FRAG}`

export const CROSS_BLUR_PASS: EffectPass = {
  key: 'cc-cross-blur',
  glsl: CROSS_BLUR_GLSL,
  hdrGlsl: toHdrVariant(CROSS_BLUR_GLSL),
  uniforms: (params) =>
    packUniforms((slots) => {
      const numbers = ['radiusX', 'radiusY', 'transfer', 'repeatEdge'].map((id) => asNumber(params[id]))
      slots.set([...numbers, qualityScale(params['quality'])], 20)
    }),
  staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
  readsPerPixel: (slots) => {
    const readsOf = (radius: number) => Math.min(3 * radius, 256 * slots[24]!)
    return readsOf(slots[20]! * slots[11]!) + readsOf(slots[21]! * slots[11]!)
  },
}

// 20 to 23 the radii of red, green, blue and alpha, in composition pixels; 24 works vertically; 26 keeps the alpha; 28
// the stage. Each colour is weighted by the alpha within its own radius. Where that is none, because only the alpha
// reaches so far, the widest radius gives the colour.
const CHANNEL_BLUR_FRAG = `void main() {
  vec4 here = texelAt(vec2(0.0));
  fragColor = here;
  vec4 whole = 0.5 * bufferPx(1.0) * U_PARAMS0;
  if (U_PARAMS1.z > 0.5) whole.a = 0.0;
  float widest = max(max(whole.r, whole.g), max(whole.b, whole.a));
  if (widest < 0.005) return;
  float stage = U_PARAMS2.x;
  float spacing = spacingOf(widest, stage);
  int count = tapCount(widest, stage);
  vec2 direction = U_PARAMS1.x > 0.5 ? vec2(0.0, 1.0) : vec2(1.0, 0.0);
  vec3 colours = vec3(0.0);
  vec3 alphas = vec3(0.0);
  vec2 coverage = vec2(0.0);
  for (int i = -count; i <= count; i++) {
    vec4 c = texelAt(direction * float(i) * spacing);
    vec4 weight = vec4(1.0);
    float widestWeight = 1.0;
    if (i != 0) {
      float x = float(abs(i));
      for (int k = 0; k < 4; k++) weight[k] = tapWeight(x, whole[k], widest, stage);
      widestWeight = tapWeight(x, widest, widest, stage);
    }
    vec3 share = c.a * (weight.rgb + 1e-4 / float(count) * widestWeight);
    colours += c.rgb * share;
    alphas += share;
    coverage += vec2(c.a, 1.0) * weight.a;
  }
  vec3 colour = colours / max(alphas, 1e-12);
  fragColor = dithered(vec4(colour, U_PARAMS1.z > 0.5 ? here.a : coverage.x / coverage.y));
}
`

const CHANNEL_BLUR_GLSL = `${EFFECT_PRELUDE_GLSL}${DITHERING_GLSL}${BLUR_STAGES_GLSL}${TEXEL_GLSL}${CHANNEL_BLUR_FRAG}`

function channelRadii(params: EvaluatedParams): number[] {
  return ['redBlur', 'greenBlur', 'blueBlur', 'alphaBlur'].map((id) => asNumber(params[id]))
}

function channelBlurPass(isVertical: boolean, index: number): EffectPass {
  const keepsAlpha = (params: EvaluatedParams) => asNumber(params['repeatEdge']) > 0.5
  const widestOf = (params: EvaluatedParams) => Math.max(...channelRadii(params).slice(0, keepsAlpha(params) ? 3 : 4))
  return {
    key: 'channel-blur',
    glsl: CHANNEL_BLUR_GLSL,
    hdrGlsl: toHdrVariant(CHANNEL_BLUR_GLSL),
    uniforms: (params) =>
      packUniforms((slots) => {
        const scale = qualityScale(params['quality'])
        const flags = [Number(isVertical), asNumber(params['dimensions']), Number(keepsAlpha(params))]
        slots.set([...channelRadii(params), ...flags, scale, stageOf(index, widestOf(params), scale)], 20)
      }),
    isNeutral: (params) =>
      isAxisOff(params, isVertical) ||
      widestOf(params) < 0.01 ||
      (index === 1 && !isSecondStageNeeded(widestOf(params), qualityScale(params['quality']))),
    staysWithin: keepsAlpha,
    readsPerPixel: (slots) => readsOfStage((Math.max(...slots.subarray(20, 24)) * slots[11]!) / 2, slots[28]!),
  }
}

export const CHANNEL_BLUR_PASSES: readonly EffectPass[] = [false, true].flatMap((isVertical) =>
  [0, 1].map((index) => channelBlurPass(isVertical, index)),
)

// 20 how far the box reaches, in composition pixels; 21 and 22 the direction; 23 keeps the alpha; 28 how many pixels a
// wide box reads to each side; 29 only averages as many pixels as such a box leaves out between two that it reads.
const FAST_BOX_BLUR_FRAG = `void main() {
  vec4 here = texelAt(vec2(0.0));
  fragColor = here;
  float radius = bufferPx(U_PARAMS0.x);
  if (radius < 0.01) return;
  float spacing = max(1.0, ceil(radius / U_PARAMS2.x));
  float side = 0.5 * (U_PARAMS2.y > 0.5 ? spacing : 2.0 * radius + 1.0);
  if (U_PARAMS2.y > 0.5) spacing = 1.0;
  vec4 sum = vec4(0.0);
  float weights = 0.0;
  int count = int(ceil(side / spacing + 0.5)) - 1;
  for (int i = -count; i <= count; i++) {
    // The outermost pixels lie partly in the box, so that it can grow smoothly.
    float weight = clamp(side / spacing + 0.5 - abs(float(i)), 0.0, 1.0);
    sum += premultiplied(texelAt(U_PARAMS0.yz * float(i) * spacing)) * weight;
    weights += weight;
  }
  vec4 result = straight(sum / weights);
  if (U_PARAMS0.w > 0.5) result.a = here.a;
  fragColor = dithered(result);
}
`

const FAST_BOX_BLUR_GLSL = `${EFFECT_PRELUDE_GLSL}${DITHERING_GLSL}${TEXEL_GLSL}${FAST_BOX_BLUR_FRAG}`

const MAX_BOXES = 6

/** Wide boxes are repeated more often, so that the result stays round. */
function boxCount(radius: number): number {
  return Math.min(MAX_BOXES, Math.max(2, 2 + Math.floor(Math.log2(1 + radius / 24))))
}

/** What a box reads to each side at most. */
const readsToASide = (params: EvaluatedParams) => 64 * qualityScale(params['quality'])

function boxPass(isVertical: boolean, isNeeded: (params: EvaluatedParams) => boolean, isFine = false): EffectPass {
  return {
    key: 'fast-box-blur',
    glsl: FAST_BOX_BLUR_GLSL,
    hdrGlsl: toHdrVariant(FAST_BOX_BLUR_GLSL),
    uniforms: (params) =>
      packUniforms((slots) => {
        const keepsAlpha = asNumber(params['repeatEdge'])
        slots.set([Math.max(0, asNumber(params['radius'])), Number(!isVertical), Number(isVertical), keepsAlpha], 20)
        slots.set([readsToASide(params), Number(isFine)], 28)
      }),
    isNeutral: (params) => asNumber(params['radius']) < 0.01 || isAxisOff(params, isVertical) || !isNeeded(params),
    staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
    readsPerPixel: (slots) => 2 * Math.min(slots[20]! * slots[11]!, slots[28]!),
  }
}

const isWide = (params: EvaluatedParams) => asNumber(params['radius']) > readsToASide(params)

export const FAST_BOX_BLUR_PASSES: readonly EffectPass[] = [
  ...[false, true].map((isVertical) => boxPass(isVertical, isWide, true)),
  ...Array.from({ length: MAX_BOXES }, (_, box) =>
    [false, true].map((isVertical) => boxPass(isVertical, (params) => box < boxCount(asNumber(params['radius'])))),
  ).flat(),
]
