// GLSL of the colour passes. They read straight colour at the fragment's own texel and write straight colour.

/** The two luminances that effects know. */
export const LUMA_GLSL = `float luma601(vec3 c) { return dot(c, vec3(0.299, 0.587, 0.114)); }
float luma709(vec3 c) { return dot(c, vec3(0.2126, 0.7152, 0.0722)); }
`

/**
 * `inRangeOf` clips what an effect made of a colour: to 0..1, or as far beyond as the colour itself was. So light that is
 * brighter than white survives in float frames.
 */
export const IN_RANGE_GLSL = `vec3 inRangeOf(vec3 before, vec3 c) { return clamp(c, min(before, 0.0), max(before, 1.0)); }
`

/** `texelHere` of the current picture, luminances, and the ends of a colour. */
export const TEXEL_AND_LUMA_GLSL = `${LUMA_GLSL}vec4 texelHere() { return texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0); }
float largest(vec3 c) { return max(c.r, max(c.g, c.b)); }
float smallest(vec3 c) { return min(c.r, min(c.g, c.b)); }
${IN_RANGE_GLSL}`

/**
 * What differs between standard and float frames. `limited` clips to 0..1 in standard frames only. Colour models need
 * 0..1: `envelopeOf` gives the offset and scale that bring a float colour there and back, and changes no other.
 * `signedPower` keeps the sign of float colours and doesn't overflow.
 */
export const FLOAT_COLOR_GLSL = `#ifdef COLOR_HDR
vec3 limited(vec3 c) { return c; }
vec2 envelopeOf(vec3 c) {
  float low = min(0.0, smallest(c));
  return vec2(low, max(1.0, largest(c)) - low);
}
vec3 signedPower(vec3 c, float power) {
  return sign(c) * exp2(clamp(log2(max(abs(c), 1.1754944e-38)) * power, -126.0, 120.0));
}
#else
vec3 limited(vec3 c) { return clamp(c, 0.0, 1.0); }
vec2 envelopeOf(vec3 c) { return vec2(0.0, 1.0); }
#endif
`

/**
 * Hue in turns. `toHsl`, `toHsv` and `fromHsl` expect colours of 0..1; hues may lie beyond. To HSL, the noise in black
 * and white is pure colour, which another lightness would bring out: `colorShare` tells how much colour a pixel shows,
 * and `relit` lets greys stay as grey as they are.
 */
export const HSL_GLSL = `float hueOf(vec3 c, float top, float range) {
  if (top == c.r) return fract((c.g - c.b) / range / 6.0 + 1.0);
  return (top == c.g ? (c.b - c.r) / range + 2.0 : (c.r - c.g) / range + 4.0) / 6.0;
}
vec3 toHsl(vec3 c) {
  float top = largest(c);
  float bottom = smallest(c);
  float lightness = (top + bottom) * 0.5;
  if (top == bottom) return vec3(0.0, 0.0, lightness);
  float saturation = (top - bottom) / (lightness <= 0.5 ? top + bottom : 2.0 - top - bottom);
  return vec3(hueOf(c, top, top - bottom), saturation, lightness);
}
float colorShare(vec3 c) { return smoothstep(0.02, 0.12, largest(c) - smallest(c)); }
float roomForColor(float lightness) { return 1.0 - abs(2.0 * lightness - 1.0); }
vec3 relit(vec3 hsl, float lightness, float share) {
  float kept = min(1.0, roomForColor(hsl.z) / max(roomForColor(lightness), 1e-6));
  return vec3(hsl.x, hsl.y * mix(kept, 1.0, share), lightness);
}
vec3 toHsv(vec3 c) {
  float top = largest(c);
  float range = top - smallest(c);
  return vec3(range > 1e-6 ? hueOf(c, top, range) : 0.0, top > 1e-6 ? range / top : 0.0, top);
}
vec3 pureHue(float hue) {
  return clamp(abs(mod(6.0 * hue + vec3(0.0, 4.0, 2.0), 6.0) - 3.0) - 1.0, 0.0, 1.0);
}
vec3 fromHsl(vec3 hsl) {
  return hsl.z + (1.0 - abs(2.0 * hsl.z - 1.0)) * hsl.y * (pureHue(hsl.x) - 0.5);
}
`
