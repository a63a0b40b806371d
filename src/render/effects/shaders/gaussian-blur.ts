import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { qualityScale } from '../catalogue/quality.ts'
import { DITHERING_GLSL } from './dithering-glsl.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms, toHdrVariant } from './pass-conventions.ts'

/**
 * Wide blurs run in two stages: one that reads every pixel and makes the picture so smooth that the other needs only
 * every n-th. Both together are as wide as one would be, with a fraction of its reads and without gaps.
 */
const WHOLE_BLUR = 0
const FINE_STAGE = 1
const COARSE_STAGE = 2

/** The largest radius, in composition pixels, that one stage blurs; by quality scale. */
function widestWholeBlur(scale: number): number {
  if (scale < 1) return scale < 0.5 ? 6 : 12
  return scale > 1 ? 80 : 20
}

/** For blurs of `radius` in their first or second stage. The second isn't needed when `isSecondStageNeeded` says so. */
export function stageOf(index: number, radius: number, scale: number): number {
  if (index === 1) return COARSE_STAGE
  return isSecondStageNeeded(radius, scale) ? FINE_STAGE : WHOLE_BLUR
}

export function isSecondStageNeeded(radius: number, scale: number): boolean {
  return radius > widestWholeBlur(scale)
}

/** About how many pixels a stage reads on its axis. */
export function readsOfStage(sigma: number, stage: number): number {
  return 1 + (stage === WHOLE_BLUR ? 6 * sigma : 5 * Math.sqrt(sigma))
}

/**
 * tapWeight: how much the i-th of the read pixels to one side counts, the middle one being 1, for a blur of this sigma.
 * `widest` is that sigma, or the largest among several that run together; it decides how far apart the reads are.
 */
export const BLUR_STAGES_GLSL = `// It ends at three sigma without a step, and still has exactly this sigma, however small that is.
float bell(float i, float sigma) {
  if (sigma < 0.6) return i < 1.5 ? sigma * sigma / (2.0 - 2.0 * sigma * sigma) : 0.0;
  float t = i / sigma;
  return exp(-0.46824 * t * t) * (1.0 - smoothstep(2.5, 3.0, t));
}
// Copies of it that are 1 apart add up to a constant: between the coarse reads nothing is missed. Its variance is 1/3.
float spline(float t) {
  return t < 1.0 ? 1.0 - 1.5 * t * t + 0.75 * t * t * t : t < 2.0 ? 0.25 * (2.0 - t) * (2.0 - t) * (2.0 - t) : 0.0;
}
float coarseSpacing(float widest) { return max(1.0, floor(sqrt(1.5 * widest))); }
float spacingOf(float widest, float stage) { return stage < 1.5 ? 1.0 : coarseSpacing(widest); }
int tapCount(float widest, float stage) {
  float spacing = coarseSpacing(widest);
  return int(ceil(stage < 0.5 ? 3.0 * widest : stage < 1.5 ? 2.0 * spacing : 3.0 * widest / spacing));
}
float tapWeight(float i, float sigma, float widest, float stage) {
  if (stage < 0.5) return bell(i, sigma);
  float spacing = coarseSpacing(widest);
  float rest = sigma * sigma - spacing * spacing / 3.0;
  if (stage < 1.5) return rest > 0.0 ? spline(i / spacing) : bell(i, sigma);
  return rest > 0.0 ? bell(i, sqrt(rest) / spacing) : 0.0;
}
`

// 20 the radius, twice the sigma, in composition pixels; 21 and 22 the direction; 23 keeps the alpha; 25 takes what
// lies outside the buffer for transparent; 26 the stage. Works in premultiplied colour.
const BLUR_PASS_FRAG = `bool isOutside(vec2 p) {
  return any(lessThan(p, vec2(0.0))) || any(greaterThanEqual(p, vec2(textureSize(uTex0, 0))));
}
vec4 tap(float x) {
  vec2 p = gl_FragCoord.xy + U_PARAMS0.yz * x;
  if (U_PARAMS1.y > 0.5 && isOutside(p)) return vec4(0.0);
  // Along the axes all taps lie on texels.
  if (U_PARAMS0.y * U_PARAMS0.z != 0.0) return samplePremultiplied(uTex0, p);
  return premultiplied(texelFetch(uTex0, clamp(ivec2(p), ivec2(0), textureSize(uTex0, 0) - 1), 0));
}
void main() {
  vec4 here = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  float radius = bufferPx(U_PARAMS0.x);
  fragColor = here;
  if (radius < 0.01) return;
  float sigma = 0.5 * radius;
  float spacing = spacingOf(sigma, U_PARAMS1.z);
  vec4 sum = premultiplied(here);
  float weights = 1.0;
  int count = tapCount(sigma, U_PARAMS1.z);
  for (int i = 1; i <= count; i++) {
    float x = float(i) * spacing;
    float weight = tapWeight(float(i), sigma, sigma, U_PARAMS1.z);
    sum += (tap(x) + tap(-x)) * weight;
    weights += 2.0 * weight;
  }
  vec4 blurred = straight(sum / weights);
  if (U_PARAMS0.w > 0.5) blurred.a = here.a;
  fragColor = dithered(blurred);
}
`

export const BLUR_PASS_GLSL = `${EFFECT_PRELUDE_GLSL}${DITHERING_GLSL}${BLUR_STAGES_GLSL}${BLUR_PASS_FRAG}`

export interface BlurSettings {
  /** In composition pixels; twice the sigma. */
  radius: number
  /** The colours are blurred within the shape that the alpha has. */
  keepsAlpha?: boolean
  quality?: PropertyValue | undefined
  /** Beyond the buffer lies nothing; otherwise its border repeats. */
  isTransparentOutside?: boolean
}

/** What a blur along a direction needs, given what to make of the effect's parameters. */
export function blurAlong(
  key: string,
  directionOf: (params: EvaluatedParams) => readonly [x: number, y: number],
  settingsOf: (params: EvaluatedParams) => BlurSettings,
): EffectPass[] {
  const passOf = (index: number): EffectPass => ({
    key,
    glsl: BLUR_PASS_GLSL,
    hdrGlsl: toHdrVariant(BLUR_PASS_GLSL),
    uniforms: (params) => {
      const { radius, keepsAlpha, quality, isTransparentOutside } = settingsOf(params)
      const scale = qualityScale(quality)
      const [x, y] = directionOf(params)
      return packUniforms((slots) => {
        slots.set([radius, x, y, Number(keepsAlpha ?? false), scale, Number(isTransparentOutside ?? false)], 20)
        slots[26] = stageOf(index, radius, scale)
      })
    },
    isNeutral: (params) => {
      const { radius, quality } = settingsOf(params)
      return radius < 0.01 || (index === 1 && !isSecondStageNeeded(radius, qualityScale(quality)))
    },
    staysWithin: (params) => settingsOf(params).keepsAlpha ?? false,
    readsPerPixel: (slots) => {
      const isAligned = slots[21]! * slots[22]! === 0
      return readsOfStage((slots[20]! * slots[11]!) / 2, slots[26]!) * (isAligned ? 1 : 4)
    },
  })
  return [passOf(0), passOf(1)]
}

/** The radius of the blur that is as soft as the mean over a disc that gets fainter towards its edge. */
export const blurRadiusOfDisc = (radius: number): number => 0.83 * radius

/** A blur in both directions, for every effect that needs one on its way. */
export function gaussianBlur(settingsOf: (params: EvaluatedParams) => BlurSettings): EffectPass[] {
  return [...blurAlong('blur-h', () => [1, 0], settingsOf), ...blurAlong('blur-v', () => [0, 1], settingsOf)]
}
