import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { areNumbers, colorPass, isBlendedAway, packNumbers } from './color-passes.ts'

// Effects that turn channels over or give them each other's values.

// 20 the channel: RGB, red, green, blue, hue, saturation, lightness, alpha; 21 how much of the original shows, in percent.
const INVERT_FRAG = `void main() {
  vec4 c = texelHere();
  vec4 turned = c;
  float channel = U_PARAMS0.x;
  if (channel < 0.5) turned.rgb = 1.0 - c.rgb;
  else if (channel < 1.5) turned.r = 1.0 - c.r;
  else if (channel < 2.5) turned.g = 1.0 - c.g;
  else if (channel < 3.5) turned.b = 1.0 - c.b;
  else if (channel < 6.5) {
    vec2 envelope = envelopeOf(c.rgb);
    vec3 hsl = toHsl((c.rgb - envelope.x) / envelope.y);
    if (channel < 4.5) hsl.x += 0.5;
    else if (channel < 5.5) hsl.y = 1.0 - hsl.y;
    else hsl.z = 1.0 - hsl.z;
    turned.rgb = fromHsl(hsl) * envelope.y + envelope.x;
  } else turned.a = 1.0 - c.a;
  fragColor = mix(turned, c, U_PARAMS0.y * 0.01);
}
`

export const INVERT_PASS: EffectPass = colorPass('invert', INVERT_FRAG, packNumbers(20, ['channel', 'blend']), {
  isNeutral: isBlendedAway,
  staysWithin: (params) => asNumber(params['channel']) < 6.5,
})

/** Only when alpha is taken from itself or is Full Off: transparent pixels may have any colour. */
const keepsTransparent = (params: EvaluatedParams) => [3, 6].includes(Math.round(asNumber(params['takeAlpha'], 3)))

// 20 to 23 where alpha, red, green and blue come from: red, green, blue, alpha, luminance, one, zero.
const SHIFT_CHANNELS_FRAG = `float taken(vec4 c, float source) {
  if (source < 3.5) return c[int(max(source, 0.0) + 0.5)];
  return source < 4.5 ? luma601(c.rgb) : source < 5.5 ? 1.0 : 0.0;
}
void main() {
  vec4 c = texelHere();
  float alpha = clamp(taken(c, U_PARAMS0.x), 0.0, 1.0);
  fragColor = vec4(taken(c, U_PARAMS0.y), taken(c, U_PARAMS0.z), taken(c, U_PARAMS0.w), alpha);
}
`

export const SHIFT_CHANNELS_PASS: EffectPass = colorPass(
  'shift-channels',
  SHIFT_CHANNELS_FRAG,
  packNumbers(20, ['takeAlpha', 'takeRed', 'takeGreen', 'takeBlue']),
  {
    isNeutral: areNumbers({ takeAlpha: 3, takeRed: 0, takeGreen: 1, takeBlue: 2 }),
    staysWithin: keepsTransparent,
  },
)

// 20 to 23 where alpha, hue, saturation and value come from: hue, saturation, value, alpha, luminance, one, zero.
const SWAP_HSV_FRAG = `float taken(vec3 hsv, float alpha, float luma, float source) {
  if (source < 2.5) return hsv[int(max(source, 0.0) + 0.5)];
  return source < 3.5 ? alpha : source < 4.5 ? luma : source < 5.5 ? 1.0 : 0.0;
}
void main() {
  vec4 c = texelHere();
  vec2 envelope = envelopeOf(c.rgb);
  vec3 bounded = (limited(c.rgb) - envelope.x) / envelope.y;
  vec3 hsv = toHsv(bounded);
  float luma = luma601(bounded);
  float alpha = clamp(taken(hsv, c.a, luma, U_PARAMS0.x), 0.0, 1.0);
  float hue = taken(hsv, c.a, luma, U_PARAMS0.y);
  float saturation = clamp(taken(hsv, c.a, luma, U_PARAMS0.z), 0.0, 1.0);
  float value = clamp(taken(hsv, c.a, luma, U_PARAMS0.w), 0.0, 1.0);
  vec3 swapped = value * (1.0 - saturation * (1.0 - pureHue(hue))) * envelope.y + envelope.x;
#ifdef COLOR_HDR
  if (U_PARAMS0.yzw == vec3(0.0, 1.0, 2.0)) swapped = c.rgb;
#endif
  fragColor = vec4(swapped, alpha);
}
`

export const SWAP_HSV_PASS: EffectPass = colorPass(
  'swap-hsv',
  SWAP_HSV_FRAG,
  packNumbers(20, ['takeAlpha', 'takeHue', 'takeSaturation', 'takeValue']),
  {
    isNeutral: areNumbers({ takeAlpha: 3, takeHue: 0, takeSaturation: 1, takeValue: 2 }),
    staysWithin: keepsTransparent,
  },
)
