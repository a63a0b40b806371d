import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'

/**
 * An aperture within one pixel would change nothing, and a blur that grows slowly begin with a step. Smaller ones are
 * therefore as large as this, in buffer pixels, and only a share of the picture gets their blur.
 */
export const LEAST_RADIUS = 1

/**
 * For every pass that blurs with the shape of an aperture: bright pixels count for more, by the exponent in 23. Light of
 * any strength stays finite when a whole row of it is summed up.
 */
const LENS_ENERGY_GLSL = `vec4 prepared(vec4 c) {
  float bloom = max(U_PARAMS0.w, 1.0);
  return vec4(pow(clamp(c.rgb, 0.0, pow(1e33, 1.0 / bloom)), vec3(bloom)) * c.a, c.a);
}
`

/**
 * The start of every such pass: the aperture is cut into rows, and spanSum adds up what lies under a part of one.
 *
 * uTex1 is the picture to blur, in straight alpha. uTex0 holds sums of its rows if 19 isn't 0, otherwise they are worked
 * out from the picture. The sums are those of blocks: the upper half of the texture has them from each block's left end
 * up to each pixel, the lower half from each pixel to the right end. So most spans are added up from a few numbers, with
 * nothing to subtract: next to strong light, differences of large sums would be noise.
 * 17 is the picture's column where they begin; 19 its row, times 16, plus the exponent of the blocks' size.
 */
export const LENS_BLUR_ROWS_GLSL = `${PASS_HEAD_GLSL}${LENS_ENERGY_GLSL}
const float PI = 3.14159265359;
vec4 fromBlockStart(float x, int row, int last) {
  int i = int(floor(x));
  vec4 before = (i & last) > 0 ? texelFetch(uTex0, ivec2(i - 1, row), 0) : vec4(0.0);
  float f = x - float(i);
  return f > 0.0 ? mix(before, texelFetch(uTex0, ivec2(i, row), 0), f) : before;
}
vec4 toBlockEnd(float x, int row, int last) {
  int i = int(floor(x));
  vec4 whole = texelFetch(uTex0, ivec2(i, row), 0);
  float f = x - float(i);
  bool isLast = (i & last) == last || i + 1 == textureSize(uTex0, 0).x;
  return f > 0.0 ? mix(whole, isLast ? vec4(0.0) : texelFetch(uTex0, ivec2(i + 1, row), 0), f) : whole;
}
vec4 upToEnd(float x, int row, int last, bool isWhole) {
  return isWhole ? texelFetch(uTex0, ivec2(int(x) - 1, row), 0) : fromBlockStart(x, row, last);
}
vec4 directSum(float left, float right, int row) {
  vec4 sum = vec4(0.0);
  for (int x = int(floor(left)); x < int(ceil(right)); x++) {
    float covered = min(right, float(x + 1)) - max(left, float(x));
    sum += prepared(texelFetch(uTex1, ivec2(x, row), 0)) * covered;
  }
  return sum;
}
vec4 rowSum(float from, float to, int row) {
  ivec2 size = textureSize(uTex1, 0);
  float left = clamp(from, 0.0, float(size.x));
  float right = clamp(to, 0.0, float(size.x));
  if (row < 0 || row >= size.y || right <= left) return vec4(0.0);
  if (U_COLOR2.w < 0.5 || right - left < 4.0) return directSum(left, right, row);
  int place = int(U_COLOR2.w);
  ivec2 sums = textureSize(uTex0, 0) / ivec2(1, 2);
  int upper = row - (place >> 4);
  left = clamp(left - U_COLOR2.y, 0.0, float(sums.x));
  right = clamp(right - U_COLOR2.y, 0.0, float(sums.x));
  if (upper < 0 || upper >= sums.y || right <= left) return vec4(0.0);
  int lower = upper + sums.y;
  int exponent = place & 15;
  int last = (1 << exponent) - 1;
  int firstBlock = int(floor(left)) >> exponent;
  int lastBlock = (int(ceil(right)) - 1) >> exponent;
  bool endsWhole = int(right) == min((lastBlock + 1) << exponent, sums.x);
  vec4 fromLeft = toBlockEnd(left, lower, last);
  vec4 toRight = upToEnd(right, upper, last, endsWhole);
  if (firstBlock == lastBlock) {
    // Of the two differences, the one that takes less away is the more exact.
    vec4 before = fromBlockStart(left, upper, last);
    vec4 after = endsWhole ? vec4(0.0) : toBlockEnd(right, lower, last);
    return dot(after, vec4(1.0)) < dot(before, vec4(1.0)) ? fromLeft - after : toRight - before;
  }
  vec4 sum = fromLeft + toRight;
  for (int block = firstBlock + 1; block < lastBlock; block++) {
    sum += texelFetch(uTex0, ivec2(block << exponent, lower), 0);
  }
  return sum;
}
// One loop for both rows: without a GPU, branches not taken cost time too.
vec4 spanSum(float from, float to, float row) {
  float f = fract(row);
  vec4 sum = vec4(0.0);
  int k = 0;
  do {
    sum += rowSum(from, to, int(floor(row)) + k) * (k == 0 ? 1.0 - f : f);
  } while (++k < 2 && f >= 1e-5);
  return sum;
}
const float LEAST_RADIUS = ${LEAST_RADIUS.toFixed(1)};
float apertureShare(float r) { return min(1.0, r * r / (LEAST_RADIUS * LEAST_RADIUS)); }
// The area under a circle of radius r from its middle up to a height, halved by its axis.
float circleArea(float height, float r) {
  float t = clamp(height / r, -1.0, 1.0);
  return 0.5 * r * r * (t * sqrt(max(0.0, 1.0 - t * t)) + asin(t));
}
`

// uTex0 the picture. 8 the column and 9 the row where the sums begin, 10 the size of the blocks. The first pass adds up
// 16 pixels, and each further one four times as many as the one before.
export const LENS_BLUR_SUMS_FRAG = `${PASS_HEAD_GLSL}${LENS_ENERGY_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  ivec2 size = textureSize(uTex0, 0);
  int last = int(U_SIZE.z) - 1;
  int row = int(U_SIZE.y) + at.y % int(U_SIZE.w);
  bool isUpper = at.y < int(U_SIZE.w);
  int count = min(15, isUpper ? at.x & last : last - (at.x & last));
  vec4 sum = vec4(0.0);
  for (int k = 0; k <= count; k++) {
    int x = int(U_SIZE.x) + at.x + (isUpper ? -k : k);
    if (x < size.x && row < size.y) sum += prepared(texelFetch(uTex0, ivec2(x, row), 0));
  }
  outColor = sum;
}
`

// 10 the size of the blocks, 11 how many rows each half has, 17 how many pixels have been added up so far.
export const LENS_BLUR_WIDER_SUMS_FRAG = `${PASS_HEAD_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  int last = int(U_SIZE.z) - 1;
  int stride = int(U_COLOR2.y);
  bool isUpper = at.y < int(U_SIZE.w);
  int room = isUpper ? at.x & last : last - (at.x & last);
  vec4 sum = texelFetch(uTex0, at, 0);
  for (int k = 1; k < 4 && k * stride <= room; k++) {
    int x = at.x + (isUpper ? -k : k) * stride;
    if (x < textureSize(uTex0, 0).x) sum += texelFetch(uTex0, ivec2(x, at.y), 0);
  }
  outColor = sum;
}
`

/** The aperture as a polygon; parameter 22 is its rotation in radians. */
export const APERTURE_GLSL = `
vec2 corner(int k, int blades, float r) {
  float angle = U_PARAMS0.z + (float(k) + 0.5) * 2.0 * PI / float(blades);
  return r * vec2(cos(angle), sin(angle));
}
// The left and right border of a band of the aperture, on average.
vec2 polygonBand(float low, float high, int blades, float r) {
  vec2 band = vec2(0.0);
  vec2 a = corner(blades - 1, blades, r);
  for (int k = 0; k < blades; k++) {
    vec2 b = corner(k, blades, r);
    vec2 edge = b - a;
    float from = max(low, min(a.y, b.y));
    float to = min(high, max(a.y, b.y));
    if (abs(edge.y) >= 1e-6 * r && to > from) {
      float middle = a.x + edge.x * (0.5 * (from + to) - a.y) / edge.y;
      band += middle * (to - from) * (edge.y > 0.0 ? vec2(0.0, 1.0) : vec2(1.0, 0.0));
    }
    a = b;
  }
  return band / (high - low);
}
`
