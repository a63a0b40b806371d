/** From 0 to 1, as different as can be between neighbours. */
export const PIXEL_NOISE_GLSL = `float pixelNoise(vec2 pixel) {
  return fract(52.9829189 * fract(dot(pixel, vec2(0.06711056, 0.00583715))));
}
`

/**
 * `dithered` prepares a soft colour for being stored: what 8 bits can't hold is spread over neighbouring pixels, so that
 * no gradient shows steps. Values that 8 bits do hold stay as they are, and so does everything in float frames.
 * `noiseHere` stays with the picture when its buffer grows.
 */
export const DITHERING_GLSL = `${PIXEL_NOISE_GLSL}float noiseHere() { return pixelNoise(floor(gl_FragCoord.xy - uOrigin)); }
vec4 dithered(vec4 c) {
#ifdef COLOR_HDR
  return c;
#else
  float n = noiseHere();
  return c + (vec4(n, n, n, 1.0 - n) - 0.5) * (0.98 / 255.0);
#endif
}
`
