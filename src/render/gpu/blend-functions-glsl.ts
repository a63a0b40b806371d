/** For one channel of the layer (s) and of what lies below (d), by the codes of BLEND_MODE_CODES. */
const CHANNEL_FORMULAS: readonly string[] = [
  's',
  's * d',
  '1.0 - (1.0 - s) * (1.0 - d)',
  'd < 0.5 ? 2.0 * s * d : 1.0 - 2.0 * (1.0 - s) * (1.0 - d)',
  'min(s + d, 1.0)',
  'min(s, d)',
  'max(s, d)',
  'd >= 1.0 ? 1.0 : 1.0 - min(1.0, (1.0 - d) / max(s, 1e-5))',
  'max(s + d - 1.0, 0.0)',
  'd <= 0.0 ? 0.0 : min(1.0, d / max(1.0 - s, 1e-5))',
  's <= 0.5 ? d - (1.0 - 2.0 * s) * d * (1.0 - d) : d + (2.0 * s - 1.0) * (softened(d) - d)',
  's < 0.5 ? 2.0 * s * d : 1.0 - 2.0 * (1.0 - s) * (1.0 - d)',
  's <= 0.5 ? 1.0 - min(1.0, (1.0 - d) / max(2.0 * s, 1e-5)) : min(1.0, d / max(2.0 * (1.0 - s), 1e-5))',
  'clamp(d + 2.0 * s - 1.0, 0.0, 1.0)',
  's < 0.5 ? min(d, 2.0 * s) : max(d, 2.0 * s - 1.0)',
  's + d >= 1.0 ? 1.0 : 0.0',
  'abs(s - d)',
  's + d - 2.0 * s * d',
  'max(d - s, 0.0)',
  's <= 0.0 ? 1.0 : min(1.0, d / max(s, 1e-5))',
]

/** From the code that follows, for whole colours. */
const COLOR_FORMULAS: readonly string[] = [
  'lumOf(s) < lumOf(d) ? s : d',
  'lumOf(s) > lumOf(d) ? s : d',
  'setLum(setSat(s, satOf(d)), lumOf(d))',
  'setLum(setSat(d, satOf(s)), lumOf(d))',
  'setLum(s, lumOf(d))',
  'setLum(d, lumOf(s))',
]

/**
 * In float frames, for light beyond white. What isn't listed gives what it gives for white, times how much brighter the
 * light is, so that lamps neither go out nor get a rim.
 */
const LIGHT_FORMULAS: ReadonlyMap<number, string> = new Map([
  [0, 's'],
  [1, 's * d'],
  [2, 'max(s, d) > 1.0 ? max(s, d) : 1.0 - (1.0 - s) * (1.0 - d)'],
  [4, 's + d'],
  [5, 'min(s, d)'],
  [6, 'max(s, d)'],
  [16, 'abs(s - d)'],
  [18, 'max(d - s, min(d, 0.0))'],
])
/** Burn, soft light and divide: a brighter layer gives no more light than a white one. */
const LIMITED_LAYER_CODES: ReadonlySet<number> = new Set([7, 8, 10, 19])

const COLOR_HELPERS_GLSL = `float softened(float d) { return d <= 0.25 ? ((16.0 * d - 12.0) * d + 4.0) * d : sqrt(d); }
float largestOf(vec3 c) { return max(c.r, max(c.g, c.b)); }
float lumOf(vec3 c) { return dot(c, vec3(0.3, 0.59, 0.11)); }
vec3 clipColor(vec3 c) {
  float l = lumOf(c);
  float n = min(c.r, min(c.g, c.b));
  float x = max(c.r, max(c.g, c.b));
  if (n < 0.0) c = l + (c - l) * l / max(l - n, 1e-5);
  if (x > 1.0) c = l + (c - l) * (1.0 - l) / max(x - l, 1e-5);
  return c;
}
vec3 setLum(vec3 c, float l) { return clipColor(c + (l - lumOf(c))); }
float satOf(vec3 c) { return max(c.r, max(c.g, c.b)) - min(c.r, min(c.g, c.b)); }
vec3 setSat(vec3 c, float s) {
  float n = min(c.r, min(c.g, c.b));
  float x = max(c.r, max(c.g, c.b));
  return x > n ? (c - n) * s / (x - n) : vec3(0.0);
}
`

/**
 * `blendColors(s, d)` for one blend mode alone: GPUs may go through the formulas of all for each pixel. Codes are those
 * of BLEND_MODE_CODES; any other, as that of dissolve, which only chooses pixels, leaves the layer's colour.
 */
export function blendFunctionGlsl(code: number, isFloat: boolean): string {
  const colorFormula = COLOR_FORMULAS[code - CHANNEL_FORMULAS.length]
  if (colorFormula) {
    const brightest = isFloat ? 'max(largestOf(s), largestOf(d))' : '1.0'
    return `${COLOR_HELPERS_GLSL}vec3 blendColors(vec3 s, vec3 d) {
  float white = max(1.0, ${brightest});
  s = clamp(s / white, 0.0, 1.0);
  d = clamp(d / white, 0.0, 1.0);
  return (${colorFormula}) * white;
}
`
  }
  return `${COLOR_HELPERS_GLSL}${isFloat ? lightChannelGlsl(code) : channelGlsl('blendChannel', CHANNEL_FORMULAS[code])}
vec3 blendColors(vec3 s, vec3 d) {
  return vec3(blendChannel(s.r, d.r), blendChannel(s.g, d.g), blendChannel(s.b, d.b));
}
`
}

const channelGlsl = (name: string, formula = 's') => `float ${name}(float s, float d) { return ${formula}; }`

function lightChannelGlsl(code: number): string {
  const formula = CHANNEL_FORMULAS[code]
  const own = LIGHT_FORMULAS.get(code)
  if (own || !formula) return channelGlsl('blendChannel', own)
  const brightest = LIMITED_LAYER_CODES.has(code) ? 'd' : 'max(s, d)'
  return `${channelGlsl('blendShades', formula)}
float blendChannel(float s, float d) {
  float shade = blendShades(clamp(s, 0.0, 1.0), clamp(d, 0.0, 1.0));
  return shade * max(1.0, ${brightest}) + min(d, 0.0);
}`
}
