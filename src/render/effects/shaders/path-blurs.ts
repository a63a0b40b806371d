import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { FROM_LOCAL_GLSL, TO_LOCAL_GLSL } from '../../compositor/gpu/pass-glsl.ts'
import { asNumber, asPoint } from '../catalogue/param-values.ts'
import { qualityScale } from '../catalogue/quality.ts'
import { DITHERING_GLSL } from './dithering-glsl.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms, toHdrVariant } from './pass-conventions.ts'

// Each pixel is the mean of what lies on a path round or towards a centre. `along` gives a point of the path, for t from
// 0 to 1, in the layer's space; `weightAt` how much it counts. 23 keeps the alpha; 24 and 25 the centre; 26 the quality
// scale. Long paths are read more often, at most 256 times; what is left out then differs from pixel to pixel.
const PATH_BLUR_FRAG = `float pathLength(vec2 p) {
  float length = 0.0;
  vec2 before = fromLocal(along(p, 0.0));
  for (int i = 1; i <= 8; i++) {
    vec2 next = fromLocal(along(p, float(i) / 8.0));
    length += distance(before, next);
    before = next;
  }
  return length;
}
void main() {
  vec4 here = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  fragColor = here;
  if (isStill() || abs(U_M0.x * U_M0.w - U_M0.z * U_M0.y) < 1e-9) return;
  vec2 p = toLocal(gl_FragCoord.xy);
  float length = pathLength(p);
  float count = clamp(ceil(length * min(U_PARAMS1.z, 1.0)), clamp(samples(), 4.0, 256.0), 256.0);
  float shift = length > count ? pixelNoise(floor(gl_FragCoord.xy)) : 0.5;
  vec4 sum = vec4(0.0);
  float weights = 0.0;
  for (float i = 0.0; i < count; i++) {
    float t = (i + shift) / count;
    float weight = weightAt(t);
    sum += samplePremultiplied(uTex0, fromLocal(along(p, t))) * weight;
    weights += weight;
  }
  vec4 result = straight(sum / max(weights, 1e-5));
  if (U_PARAMS0.w > 0.5) result.a = here.a;
  fragColor = dithered(result);
}
`

// 20 turns, or moves towards the centre, all along or fading; 21 by how many degrees or percent; 22 samples.
const RADIAL_PATH_GLSL = `bool isStill() { return U_PARAMS0.y < 0.001; }
float samples() { return U_PARAMS0.z; }
vec2 along(vec2 p, float t) {
  vec2 d = p - U_PARAMS1.xy;
  if (U_PARAMS0.x > 0.5) return U_PARAMS1.xy + d * (1.0 - clamp(U_PARAMS0.y / 100.0 * t, 0.0, 1.0));
  float angle = radians(U_PARAMS0.y * (t - 0.5));
  return U_PARAMS1.xy + vec2(d.x * cos(angle) - d.y * sin(angle), d.x * sin(angle) + d.y * cos(angle));
}
float weightAt(float t) { return U_PARAMS0.x > 1.5 ? 1.0 - t : 1.0; }
`

// 20 outward or, below 0, inward, in percent; 21 samples; 22 fades.
const ZOOM_PATH_GLSL = `bool isStill() { return abs(U_PARAMS0.x) < 0.001; }
float samples() { return U_PARAMS0.y; }
vec2 along(vec2 p, float t) {
  float grown = 1.0 + abs(U_PARAMS0.x) / 100.0 * t;
  return U_PARAMS1.xy + (p - U_PARAMS1.xy) * (U_PARAMS0.x > 0.0 ? 1.0 / grown : grown);
}
float weightAt(float t) { return U_PARAMS0.z > 0.5 ? 1.0 - t : 1.0; }
`

/** The fewest samples that a path has, by its degrees or percent. */
function sampleCount(amount: number, quality: PropertyValue | undefined): number {
  return Math.min(256, Math.max(4, Math.ceil((Math.ceil(amount) + 1) * qualityScale(quality))))
}

function pathBlur(key: string, pathGlsl: string, amountSlot: number, uniforms: EffectPass['uniforms']): EffectPass {
  const helpers = `${DITHERING_GLSL}${TO_LOCAL_GLSL}${FROM_LOCAL_GLSL}`
  const glsl = `${EFFECT_PRELUDE_GLSL}${helpers}${pathGlsl}${PATH_BLUR_FRAG}`
  return {
    key,
    glsl,
    hdrGlsl: toHdrVariant(glsl),
    uniforms,
    layerSpace: true,
    isNeutral: (params) => Math.abs(asNumber(params['amount'])) < 0.001,
    staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
    readsPerPixel: (slots) => 4 * Math.min(256, 10 * Math.abs(slots[amountSlot]!)),
  }
}

export const RADIAL_BLUR_PASS = pathBlur('cc-radial-blur', RADIAL_PATH_GLSL, 21, (params) =>
  packUniforms((slots) => {
    const amount = Math.max(0, asNumber(params['amount']))
    const { x, y } = asPoint(params['center'])
    const samples = sampleCount(amount, params['quality'])
    const head = [asNumber(params['type']), amount, samples, asNumber(params['repeatEdge'])]
    slots.set([...head, x, y, qualityScale(params['quality'])], 20)
  }),
)

export const ZOOM_BLUR_PASS = pathBlur('zoom-blur', ZOOM_PATH_GLSL, 20, (params) =>
  packUniforms((slots) => {
    const amount = asNumber(params['amount'])
    const { x, y } = asPoint(params['center'])
    const samples = sampleCount(Math.abs(amount), params['quality'])
    const head = [amount, samples, asNumber(params['fade']), asNumber(params['repeatEdge'])]
    slots.set([...head, x, y, qualityScale(params['quality'])], 20)
  }),
)
