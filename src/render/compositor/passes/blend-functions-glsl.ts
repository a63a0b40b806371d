/**
 * The blend modes, for every shader that blends: s is the layer, d what lies below. Codes as in BLEND_MODE_CODES;
 * `blendColors` takes 0 to 25 and isn't weighted by any alpha.
 */
export const BLEND_FUNCTIONS_GLSL = `float blendChannel(float s, float d, float code) {
  if (code < 0.5) return s;
  if (code < 1.5) return s * d;
  if (code < 2.5) return 1.0 - (1.0 - s) * (1.0 - d);
  if (code < 3.5) return d < 0.5 ? 2.0 * s * d : 1.0 - 2.0 * (1.0 - s) * (1.0 - d);
  if (code < 4.5) return min(s + d, 1.0);
  if (code < 5.5) return min(s, d);
  if (code < 6.5) return max(s, d);
  if (code < 7.5) return d >= 1.0 ? 1.0 : 1.0 - min(1.0, (1.0 - d) / max(s, 1e-5));
  if (code < 8.5) return max(s + d - 1.0, 0.0);
  if (code < 9.5) return d <= 0.0 ? 0.0 : min(1.0, d / max(1.0 - s, 1e-5));
  if (code < 10.5) {
    if (s <= 0.5) return d - (1.0 - 2.0 * s) * d * (1.0 - d);
    float g = d <= 0.25 ? ((16.0 * d - 12.0) * d + 4.0) * d : sqrt(d);
    return d + (2.0 * s - 1.0) * (g - d);
  }
  if (code < 11.5) return s < 0.5 ? 2.0 * s * d : 1.0 - 2.0 * (1.0 - s) * (1.0 - d);
  if (code < 12.5) {
    if (s <= 0.5) return 1.0 - min(1.0, (1.0 - d) / max(2.0 * s, 1e-5));
    return min(1.0, d / max(2.0 * (1.0 - s), 1e-5));
  }
  if (code < 13.5) return clamp(d + 2.0 * s - 1.0, 0.0, 1.0);
  if (code < 14.5) return s < 0.5 ? min(d, 2.0 * s) : max(d, 2.0 * s - 1.0);
  if (code < 15.5) return s + d >= 1.0 ? 1.0 : 0.0;
  if (code < 16.5) return abs(s - d);
  if (code < 17.5) return s + d - 2.0 * s * d;
  if (code < 18.5) return max(d - s, 0.0);
  return s <= 0.0 ? 1.0 : min(1.0, d / max(s, 1e-5));
}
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
vec3 blendNonSeparable(vec3 s, vec3 d, float code) {
  if (code < 20.5) return lumOf(s) < lumOf(d) ? s : d;
  if (code < 21.5) return lumOf(s) > lumOf(d) ? s : d;
  if (code < 22.5) return setLum(setSat(s, satOf(d)), lumOf(d));
  if (code < 23.5) return setLum(setSat(d, satOf(s)), lumOf(d));
  if (code < 24.5) return setLum(s, lumOf(d));
  return setLum(d, lumOf(s));
}
vec3 blendColors(vec3 s, vec3 d, float code) {
  if (code > 19.5) return blendNonSeparable(clamp(s, 0.0, 1.0), clamp(d, 0.0, 1.0), code);
  return vec3(blendChannel(s.r, d.r, code), blendChannel(s.g, d.g, code), blendChannel(s.b, d.b, code));
}
float dissolveHash(vec2 p) { return fract(sin(p.x * 12.9898 + p.y * 78.233) * 43758.5453); }
`
