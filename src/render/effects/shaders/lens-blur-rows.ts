import { PASS_HEAD_GLSL } from '../../compositor/gpu/pass-glsl.ts'

/**
 * The start of every pass that blurs with the shape of an aperture: the aperture is cut into rows, and spanSum adds up
 * what lies under a part of one. uTex1 is the picture to blur, in straight alpha. uTex0 holds the sums of its rows from
 * the left where slot 19 is 1, else the picture too. 23 is the exponent that lets bright pixels count for more.
 */
export const LENS_BLUR_ROWS_GLSL = `${PASS_HEAD_GLSL}
const float PI = 3.14159265359;
vec4 prepared(vec4 c) { return vec4(pow(max(c.rgb, 0.0), vec3(max(U_PARAMS0.w, 1.0))) * c.a, c.a); }
vec4 sumUpTo(float x, int row) {
  int width = textureSize(uTex0, 0).x;
  int i = int(floor(x));
  vec4 before = i > 0 ? texelFetch(uTex0, ivec2(i - 1, row), 0) : vec4(0.0);
  return i < width ? mix(before, texelFetch(uTex0, ivec2(i, row), 0), x - float(i)) : before;
}
vec4 rowSum(float from, float to, int row) {
  ivec2 size = textureSize(uTex0, 0);
  float left = clamp(from, 0.0, float(size.x));
  float right = clamp(to, 0.0, float(size.x));
  if (row < 0 || row >= size.y || right <= left) return vec4(0.0);
  if (U_COLOR2.w > 0.5) return sumUpTo(right, row) - sumUpTo(left, row);
  vec4 sum = vec4(0.0);
  for (int x = int(floor(left)); x < int(ceil(right)); x++) {
    float covered = min(right, float(x + 1)) - max(left, float(x));
    sum += prepared(texelFetch(uTex0, ivec2(x, row), 0)) * covered;
  }
  return sum;
}
vec4 spanSum(float from, float to, float row) {
  float f = fract(row);
  vec4 sum = rowSum(from, to, int(floor(row)));
  return f < 1e-5 ? sum : mix(sum, rowSum(from, to, int(floor(row)) + 1), f);
}
// The area under a circle of radius r from its middle up to a height, halved by its axis.
float circleArea(float height, float r) {
  float t = clamp(height / r, -1.0, 1.0);
  return 0.5 * r * r * (t * sqrt(max(0.0, 1.0 - t * t)) + asin(t));
}
`
