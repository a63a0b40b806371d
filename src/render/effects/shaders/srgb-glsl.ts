/** Between sRGB and linear light. Both curves go on beyond white, and mirrored below black. */
export const SRGB_GLSL = `vec3 toLinear(vec3 c) {
  vec3 a = abs(c);
  return sign(c) * mix(pow((a + 0.055) / 1.055, vec3(2.4)), a / 12.92, vec3(lessThan(a, vec3(0.04045))));
}
vec3 toDisplay(vec3 c) {
  vec3 a = abs(c);
  return sign(c) * mix(1.055 * pow(a, vec3(1.0 / 2.4)) - 0.055, a * 12.92, vec3(lessThan(a, vec3(0.0031308))));
}
`
