import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { areNumbers, colorPass, packNumbers } from './color-passes.ts'
import { packUniforms } from './pass-conventions.ts'
import { SRGB_GLSL } from './srgb-glsl.ts'

// Effects that make a picture lighter, darker or harder, channel by channel.

// 20 input black, 21 input white, 22 gamma, 23 output black, 24 output white.
const LEVELS_FRAG = `void main() {
  vec4 c = texelHere();
  float black = U_PARAMS0.x;
  vec3 t = (c.rgb - black) / (max(U_PARAMS0.y, black + 0.001) - black);
  float gamma = max(U_PARAMS0.z, 0.01);
#ifdef COLOR_HDR
  if (gamma != 1.0) t = signedPower(t, 1.0 / gamma);
#else
  t = pow(clamp(t, 0.0, 1.0), vec3(1.0 / gamma));
#endif
  fragColor = vec4(U_PARAMS0.w + t * (U_PARAMS1.x - U_PARAMS0.w), c.a);
}
`

export const LEVELS_PASS: EffectPass = colorPass(
  'levels',
  LEVELS_FRAG,
  packNumbers(20, ['inBlack', 'inWhite', 'gamma', 'outBlack', 'outWhite']),
  { isNeutral: areNumbers({ inBlack: 0, inWhite: 1, gamma: 1, outBlack: 0, outWhite: 1 }) },
)

// Five sets of five: all colours, red, green, blue, alpha; each as in Levels. They fill the slots in order from 6, and
// leave out 11.
const LEVELS_INDIVIDUAL_FRAG = `float slot(int i) {
  int place = i < 5 ? i + 6 : i + 7;
  return uBlock[place >> 2][place & 3];
}
float unitLevels(float value, int set) {
  int i = set * 5;
  float t = clamp((value - slot(i)) / max(slot(i + 1) - slot(i), 1e-5), 0.0, 1.0);
  t = pow(t, 1.0 / max(slot(i + 2), 0.01));
  return slot(i + 3) + t * (slot(i + 4) - slot(i + 3));
}
#ifdef COLOR_HDR
float levels(float value, int set) {
  int i = set * 5;
  float t = (value - slot(i)) / max(slot(i + 1) - slot(i), 1e-5);
  t = clamp(t, -1.329228e36, 1.329228e36);
  if (slot(i + 2) != 1.0) t = signedPower(vec3(t), 1.0 / max(slot(i + 2), 0.01)).x;
  return slot(i + 3) + t * (slot(i + 4) - slot(i + 3));
}
#else
float levels(float value, int set) { return unitLevels(value, set); }
#endif
void main() {
  vec4 c = texelHere();
  vec3 mapped = vec3(levels(levels(c.r, 0), 1), levels(levels(c.g, 0), 2), levels(levels(c.b, 0), 3));
  fragColor = vec4(limited(mapped), clamp(unitLevels(c.a, 4), 0.0, 1.0));
}
`

const LEVEL_NUMBERS = ['InputBlack', 'InputWhite', 'Gamma', 'OutputBlack', 'OutputWhite']
const UNCHANGED_LEVELS = [0, 1, 1, 0, 1]
/** Every number of the five sets with the value that changes nothing. */
const LEVEL_PARAMS = ['rgb', 'red', 'green', 'blue', 'alpha'].flatMap((set) =>
  LEVEL_NUMBERS.map((name, index) => ({ id: set + name, unchanged: UNCHANGED_LEVELS[index]! })),
)

export const LEVELS_INDIVIDUAL_PASS: EffectPass = colorPass(
  'levels-individual',
  LEVELS_INDIVIDUAL_FRAG,
  (params) =>
    packUniforms((slots) => {
      LEVEL_PARAMS.forEach(({ id, unchanged }, index) => {
        slots[index < 5 ? index + 6 : index + 7] = asNumber(params[id], unchanged)
      })
    }),
  {
    mapsChannels: true,
    isNeutral: (params) => LEVEL_PARAMS.every(({ id, unchanged }) => asNumber(params[id], unchanged) === unchanged),
    staysWithin: (params) => asNumber(params['alphaInputBlack']) >= 0 && asNumber(params['alphaOutputBlack']) <= 0,
  },
)

// 20 brightness from -150 to 150, 21 contrast from -100 to 100. Contrast turns around middle grey in linear light.
const BRIGHTNESS_CONTRAST_FRAG = `const float GREY = 0.18;
#ifdef COLOR_HDR
vec3 adjusted(vec3 c, float brightness, float contrast, float gain) {
  if (brightness != 0.0) c = signedPower(c, exp2(-brightness));
  if (contrast == 0.0) return c;
  vec3 scale = max(abs(c), 1.0);
  vec3 linear = sign(c) * pow(abs(c) / scale, vec3(2.2)) * gain;
  linear += GREY * (1.0 - gain) * pow(1.0 / scale, vec3(2.2));
  return sign(linear) * pow(abs(linear), vec3(1.0 / 2.2)) * scale;
}
#else
${SRGB_GLSL}// Nears white without reaching it.
vec3 shoulder(vec3 c) {
  return mix(c, 0.75 + 0.25 * (1.0 - exp((0.75 - c) / 0.25)), step(0.75, c));
}
vec3 adjusted(vec3 c, float brightness, float contrast, float gain) {
  c = pow(clamp(c, 0.0, 1.0), vec3(exp2(-brightness)));
  if (abs(contrast) > 1e-4) {
    vec3 linear = max((toLinear(c) - GREY) * gain + GREY, 0.0);
    c = toDisplay(contrast > 0.0 ? shoulder(linear) : linear);
  }
  return clamp(c, 0.0, 1.0);
}
#endif
void main() {
  vec4 c = texelHere();
  float brightness = clamp(U_PARAMS0.x / 150.0, -1.0, 1.0);
  float contrast = clamp(U_PARAMS0.y / 100.0, -1.0, 1.0);
  float gain = contrast > 0.0 ? mix(1.0, 3.0, contrast) : mix(1.0, 0.25, -contrast);
  fragColor = vec4(adjusted(c.rgb, brightness, contrast, gain), c.a);
}
`

export const BRIGHTNESS_CONTRAST_PASS: EffectPass = colorPass(
  'brightness-contrast',
  BRIGHTNESS_CONTRAST_FRAG,
  packNumbers(20, ['brightness', 'contrast']),
  { mapsChannels: true, isNeutral: (params) => ['brightness', 'contrast'].every((id) => asNumber(params[id]) === 0) },
)

// 20 each channel on its own; exposure in stops, offset and gamma of all in 21, of red in 24, green in 27, blue in 30,
// 31 and 8. Colours have a gamma of 2.2.
const EXPOSURE_FRAG = `#ifdef COLOR_HDR
float exposed(float value, vec3 by) {
  if (by == vec3(0.0, 0.0, 1.0)) return value;
  // Brought to 0..1 first, so that bright light can't overflow when it is made linear.
  float bright = value * exp2(by.x / 2.2);
  float offset = pow(abs(by.y), 1.0 / 2.2);
  float scale = max(abs(bright), offset);
  if (scale == 0.0) return 0.0;
  float linear = sign(bright) * pow(abs(bright) / scale, 2.2) + sign(by.y) * pow(offset / scale, 2.2);
  if (linear == 0.0) return 0.0;
  float power = (log2(abs(linear)) / 2.2 + log2(scale)) / max(by.z, 0.01);
  return sign(linear) * exp2(clamp(power, -126.0, 120.0));
}
#else
float exposed(float value, vec3 by) {
  float linear = sign(value) * pow(abs(value), 2.2) * exp2(by.x) + by.y;
  return sign(linear) * pow(pow(abs(linear), 1.0 / max(by.z, 0.01)), 1.0 / 2.2);
}
#endif
void main() {
  vec4 c = texelHere();
  bool apart = U_PARAMS0.x > 0.5;
  vec3 together = U_PARAMS0.yzw;
  float r = exposed(c.r, apart ? U_PARAMS1.xyz : together);
  float g = exposed(c.g, apart ? vec3(U_PARAMS1.w, U_PARAMS2.xy) : together);
  float b = exposed(c.b, apart ? vec3(U_PARAMS2.zw, U_SIZE.x) : together);
  fragColor = vec4(r, g, b, c.a);
}
`

const ALL_CHANNELS = [['exposure', 'offset', 'gamma']]
const SINGLE_CHANNELS = ['red', 'green', 'blue'].map((name) => [`${name}Exposure`, `${name}Offset`, `${name}Gamma`])

/** Exposure, offset and gamma of each. */
function exposureNumbers(params: EvaluatedParams, channels: readonly string[][]): number[] {
  return channels.flat().map((id, index) => asNumber(params[id], index % 3 === 2 ? 1 : 0))
}

export const EXPOSURE_PASS: EffectPass = colorPass(
  'exposure',
  EXPOSURE_FRAG,
  (params) =>
    packUniforms((slots) => {
      slots.set([asNumber(params['channels']), ...exposureNumbers(params, ALL_CHANNELS)], 20)
      const single = exposureNumbers(params, SINGLE_CHANNELS)
      slots.set(single.slice(0, 8), 24)
      slots[8] = single[8]!
    }),
  {
    mapsChannels: true,
    isNeutral: (params) => {
      const numbers = exposureNumbers(params, asNumber(params['channels']) > 0.5 ? SINGLE_CHANNELS : ALL_CHANNELS)
      return numbers.every((value, index) => value === (index % 3 === 2 ? 1 : 0))
    },
  },
)
