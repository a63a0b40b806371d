import type { EffectPass } from '../../../document/effects/effect-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { qualityScale } from '../catalogue/quality.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsAround } from './pass-reach.ts'

// uTex0 the picture blurred as one of the levels, uTex1 the map, uTex2 what the levels before have added. 20 the map's
// channel, 22 inverts it; 26 the number of levels, 27 this one. A level's radius grows with the square of its number.
const BLUR_MAP_BLEND_FRAG = `${PASS_HEAD_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 map = texelFetch(uTex1, at, 0);
  float value = U_PARAMS0.x < 3.5 ? map[int(max(U_PARAMS0.x, 0.0) + 0.5)] : dot(map.rgb, vec3(0.299, 0.587, 0.114));
  value = clamp(value, 0.0, 1.0);
  if (U_PARAMS0.z > 0.5) value = 1.0 - value;
  float levels = U_PARAMS1.z;
  float level = U_PARAMS1.w;
  float lower = floor(sqrt(value) * levels);
  float upper = min(lower + 1.0, levels);
  vec2 radii = vec2(lower * lower, upper * upper) / (levels * levels);
  float t = radii.y > radii.x ? clamp((value - radii.x) / (radii.y - radii.x), 0.0, 1.0) : 0.0;
  float weight = level == lower ? 1.0 - t : level == upper ? t : 0.0;
  vec4 blurred = texelFetch(uTex0, at, 0);
  vec4 sum = vec4(blurred.rgb * blurred.a, blurred.a) * weight;
  if (level > 0.5) {
    vec4 before = texelFetch(uTex2, at, 0);
    sum += vec4(before.rgb * before.a, before.a);
  }
  outColor = sum.a > 1e-8 ? vec4(sum.rgb / sum.a, sum.a) : vec4(0.0);
}
`

/** Run once for every level of blur, by the blur map renderer. */
export const BLUR_MAP_PASS: EffectPass = {
  key: 'blur-map',
  glsl: BLUR_MAP_BLEND_FRAG,
  uniforms: (params) =>
    packUniforms((slots) => {
      const numbers = ['maxRadius', 'invert', 'repeatEdge'].map((id) => asNumber(params[id]))
      const isLens = Number(asNumber(params['blurType']) === 1)
      slots.set([asNumber(params['channel'], 4), ...numbers, qualityScale(params['quality']), isLens], 20)
    }),
  mapLayerParam: 'mapLayer',
  reads: readsAround((params) => {
    const widest = asNumber(params['blurType']) === 1 ? Math.max(1, asNumber(params['ratio'], 1)) : 1.5
    return asNumber(params['maxRadius'], 25) * widest
  }),
  staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
  isNeutral: (params) => !params['mapLayer'],
}
