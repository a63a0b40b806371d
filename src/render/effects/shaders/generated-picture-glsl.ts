/**
 * For effects that generate a picture and lay it over the layer. `basicBlend` knows the modes of BASIC_BLEND_MODE_NAMES
 * by their index; `s` is the generated colour, `d` the layer's. Colours beyond white stay at least as bright. `laidOver`
 * takes what it gives.
 */
export const GENERATED_PICTURE_GLSL = `vec3 basicBlend(vec3 s, vec3 d, float mode) {
  if (mode < 0.5) return s;
  if (mode < 1.5) return s + d;
  if (mode < 2.5) return d + clamp(s, 0.0, 1.0) * max(1.0 - d, 0.0);
  if (mode < 3.5) return s * d;
  if (mode < 4.5) return mix(d + (2.0 * clamp(s, 0.0, 1.0) - 1.0) * max(1.0 - d, 0.0), 2.0 * s * d, lessThan(d, vec3(0.5)));
  return mode < 5.5 ? max(s, d) : min(s, d);
}
vec4 laidOver(vec4 s, vec4 d, vec3 blended) {
  return straight(vec4(mix(s.rgb, blended, d.a) * s.a, s.a) + premultiplied(d) * (1.0 - s.a));
}
`
