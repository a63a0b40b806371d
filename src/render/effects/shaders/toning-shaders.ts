import type { EffectPass } from '../../../document/effects/effect-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { colorPass, isBlendedAway, packNumbers, rgbOf } from './color-passes.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms } from './pass-conventions.ts'
import { TEXEL_AND_LUMA_GLSL } from './color-models-glsl.ts'

// Effects that give a picture other colours by its lightness or its hues.

// 20 the hue in turns, 21 saturation, 22 shift of the lightness, 23 amount.
const COLORIZE_FRAG = `void main() {
  vec4 c = texelHere();
  vec2 envelope = envelopeOf(c.rgb);
  vec3 bounded = (limited(c.rgb) - envelope.x) / envelope.y;
  float lightness = clamp((largest(bounded) + smallest(bounded)) * 0.5 + U_PARAMS0.z, 0.0, 1.0);
  vec3 recoloured = mix(bounded, fromHsl(vec3(U_PARAMS0.xy, lightness)), U_PARAMS0.w) * envelope.y + envelope.x;
  fragColor = vec4(U_PARAMS0.w == 0.0 ? limited(c.rgb) : recoloured, c.a);
}
`

export const COLORIZE_PASS: EffectPass = colorPass(
  'colorize',
  COLORIZE_FRAG,
  (params) =>
    packUniforms((slots) => {
      const turns = asNumber(params['hue'], 30) / 360
      slots[20] = turns - Math.floor(turns)
      slots[21] = asNumber(params['saturation'], 50) / 100
      slots[22] = asNumber(params['lightness']) / 100
      slots[23] = asNumber(params['amount'], 100) / 100
    }),
  { isNeutral: (params) => params['amount'] === 0 },
)

// 20 the level, 21 width of the soft band, 22 each channel on its own, 23 inverted.
const THRESHOLD_FRAG = `void main() {
  vec4 c = texelHere();
  vec3 value = limited(c.rgb);
  if (U_PARAMS0.z < 0.5) value = vec3(luma709(value));
  float reach = max(U_PARAMS0.y, 0.0) * 0.5;
  value = smoothstep(U_PARAMS0.x - reach, U_PARAMS0.x + reach + 1e-5, value);
  fragColor = vec4(U_PARAMS0.w > 0.5 ? 1.0 - value : value, c.a);
}
`

export const THRESHOLD_PASS: EffectPass = colorPass('threshold', THRESHOLD_FRAG, (params) =>
  packUniforms((slots) => {
    slots[20] = asNumber(params['level'], 127) / 255
    slots[21] = asNumber(params['feather']) / 100
    slots[22] = asNumber(params['channelMode'])
    slots[23] = asNumber(params['invert'])
  }),
)

// 20 levels per channel. Only the colour counts: coverage may not change it, or edges would flicker as layers move.
const POSTERIZE_FRAG = `void main() {
  vec4 c = texelHere();
  float levels = max(U_PARAMS0.x, 2.0);
  fragColor = vec4(clamp(floor(clamp(c.rgb, 0.0, 1.0) * levels) / (levels - 1.0), 0.0, 1.0), c.a);
}
`

export const POSTERIZE_PASS: EffectPass = {
  key: 'posterize',
  glsl: `${EFFECT_PRELUDE_GLSL}${TEXEL_AND_LUMA_GLSL}${POSTERIZE_FRAG}`,
  uniforms: (params) => packUniforms((slots) => (slots[20] = asNumber(params['level'], 7))),
  staysWithin: () => true,
}

// 12 to 14 the colour to leave; 20 how much colour the others lose, 21 tolerance, 22 softness (percent), 23 by hue.
const LEAVE_COLOR_FRAG = `float hueWithin(vec3 c) {
  float top = largest(c);
  float range = top - smallest(c);
  return range > 1e-5 ? hueOf(c, top, range) : 0.0;
}
void main() {
  vec4 c = texelHere();
  float apart = distance(c.rgb, U_COLOR1.rgb) / 1.7320508;
  if (U_PARAMS0.w > 0.5) {
    float turn = abs(hueWithin(c.rgb) - hueWithin(U_COLOR1.rgb));
    apart = 2.0 * min(turn, 1.0 - turn);
  }
  vec3 share = U_PARAMS0.xyz * 0.01;
  float lost = share.z > 1e-5 ? smoothstep(share.y, share.y + share.z, apart) : step(share.y, apart);
  fragColor = vec4(mix(c.rgb, mix(c.rgb, vec3(luma601(c.rgb)), share.x), lost), c.a);
}
`

const YELLOW = { r: 1, g: 0.9, b: 0, a: 1 }

export const LEAVE_COLOR_PASS: EffectPass = colorPass(
  'leave-color',
  LEAVE_COLOR_FRAG,
  (params) =>
    packUniforms((slots) => {
      slots.set(rgbOf(params, 'colorToLeave', YELLOW), 12)
      slots.set(
        ['amount', 'tolerance', 'edgeSoftness', 'matchColors'].map((id) => asNumber(params[id])),
        20,
      )
    }),
  { isNeutral: (params) => params['amount'] === 0 },
)

// 20 to 25 how light reds, yellows, greens, cyans, blues and magentas become (percent); 26 tinted; 12 to 14 the tint.
const BLACK_WHITE_FRAG = `void main() {
  vec4 c = texelHere();
  vec3 s = limited(c.rgb);
  float top = largest(s);
  float bottom = smallest(s);
  float middle = s.r + s.g + s.b - top - bottom;
  float reds = U_PARAMS0.x, yellows = U_PARAMS0.y, greens = U_PARAMS0.z;
  float cyans = U_PARAMS0.w, blues = U_PARAMS1.x, magentas = U_PARAMS1.y;
  vec2 weights = vec2(blues, s.g >= s.r ? cyans : magentas);
  if (top == s.r) weights = vec2(reds, s.g >= s.b ? yellows : magentas);
  else if (top == s.g) weights = vec2(greens, s.r >= s.b ? yellows : cyans);
  weights *= 0.01;
  vec3 grey = limited(vec3(bottom + (top - middle) * weights.x + (middle - bottom) * weights.y));
  vec3 tint = U_COLOR1.rgb;
  if (U_PARAMS1.z > 0.5) grey = grey.r < 0.5 ? 2.0 * grey * tint : 1.0 - 2.0 * (1.0 - grey) * (1.0 - tint);
  fragColor = vec4(limited(grey), c.a);
}
`

const SEPIA = { r: 0.89, g: 0.84, b: 0.75, a: 1 }

export const BLACK_WHITE_PASS: EffectPass = colorPass('black-white', BLACK_WHITE_FRAG, (params) =>
  packUniforms((slots) => {
    const ids = ['reds', 'yellows', 'greens', 'cyans', 'blues', 'magentas', 'tint']
    slots.set(rgbOf(params, 'tintColor', SEPIA), 12)
    slots.set(
      ids.map((id) => asNumber(params[id])),
      20,
    )
  }),
)

// 20 tones: two, three or five; 21 how much of the original shows (percent); 8, 12, 16, 24, 28 the colours
// from dark to light.
const TONER_FRAG = `void main() {
  vec4 c = texelHere();
  float light = luma601(limited(c.rgb));
  vec3 shadows = U_SIZE.rgb, darktones = U_COLOR1.rgb, midtones = U_COLOR2.rgb, brights = U_PARAMS1.rgb;
  vec3 highlights = U_PARAMS2.rgb;
  vec3 toned;
  if (U_PARAMS0.x < 0.5) toned = mix(shadows, highlights, light);
  else if (U_PARAMS0.x < 1.5) {
    toned = light < 0.5 ? mix(shadows, midtones, light * 2.0) : mix(midtones, highlights, light * 2.0 - 1.0);
  } else {
    float t = light * 4.0;
    if (t < 1.0) toned = mix(shadows, darktones, t);
    else if (t < 2.0) toned = mix(darktones, midtones, t - 1.0);
    else if (t < 3.0) toned = mix(midtones, brights, t - 2.0);
    else toned = mix(brights, highlights, t - 3.0);
  }
  fragColor = vec4(mix(toned, c.rgb, U_PARAMS0.y * 0.01), c.a);
}
`

const WHITE = { r: 1, g: 1, b: 1, a: 1 }

export const TONER_PASS: EffectPass = colorPass(
  'cc-toner',
  TONER_FRAG,
  (params) =>
    packUniforms((slots) => {
      slots.set([asNumber(params['tones']), asNumber(params['blend'])], 20)
      slots.set(rgbOf(params, 'shadows'), 8)
      slots.set(rgbOf(params, 'darktones', { r: 0.66, g: 0.6, b: 0.5, a: 1 }), 12)
      slots.set(rgbOf(params, 'midtones', { r: 0.78, g: 0.71, b: 0.63, a: 1 }), 16)
      slots.set(rgbOf(params, 'brights', SEPIA), 24)
      slots.set(rgbOf(params, 'highlights', WHITE), 28)
    }),
  { isNeutral: isBlendedAway },
)

// 20 shift of the hue in degrees, 21 and 22 of saturation and lightness in percent.
const HUE_SATURATION_FRAG = `void main() {
  vec4 c = texelHere();
  vec2 envelope = envelopeOf(c.rgb);
  vec3 bounded = (c.rgb - envelope.x) / envelope.y;
  vec3 hsl = toHsl(bounded);
  hsl.x += U_PARAMS0.x / 360.0;
  hsl.y = clamp(hsl.y * (1.0 + U_PARAMS0.y * 0.01), 0.0, 1.0);
  hsl = relit(hsl, clamp(hsl.z + U_PARAMS0.z * 0.01, 0.0, 1.0), colorShare(bounded));
  fragColor = vec4(U_PARAMS0.xyz == vec3(0.0) ? c.rgb : fromHsl(hsl) * envelope.y + envelope.x, c.a);
}
`

export const HUE_SATURATION_PASS: EffectPass = colorPass(
  'hue-saturation',
  HUE_SATURATION_FRAG,
  packNumbers(20, ['hue', 'saturation', 'lightness']),
  { isNeutral: (params) => ['hue', 'saturation', 'lightness'].every((id) => asNumber(params[id]) === 0) },
)
