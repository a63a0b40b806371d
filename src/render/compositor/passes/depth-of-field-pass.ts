import { APERTURE_GLSL, LENS_BLUR_ROWS_GLSL } from '../../effects/shaders/lens-blur-rows.ts'

// Blurs each pixel of a projected layer by its own distance from the focus. 0 to 8 from output to flat pixels, whose
// weight w tells the depth; 9 the weight from which on nothing is visible; the radius is 12 · |10 − w · 11|, at most 13;
// 18 the aperture's width to its height, 21 its blades, 22 their rotation in radians.
const depthOfFieldFrag = (aperture: string) => `${LENS_BLUR_ROWS_GLSL}${aperture}
float radiusHere() {
  float w = U_M0.z * gl_FragCoord.x + U_M1.y * gl_FragCoord.y + U_SIZE.x;
  if (w <= 0.0 || w >= U_SIZE.y) return 0.0;
  return min(U_COLOR1.x * abs(U_SIZE.z - w * U_SIZE.w), U_COLOR1.y);
}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  float r = radiusHere();
  if (r < 0.01) {
    outColor = texelFetch(uTex1, at, 0);
    return;
  }
  float share = apertureShare(r);
  r = max(r, LEAST_RADIUS);
  vec2 heights = apertureHeights(r);
  int reach = int(ceil(r - 0.5));
  vec4 sum = vec4(0.0);
  for (int row = max(-reach, -at.y); row <= reach; row++) {
    float low = max(float(row) - 0.5, heights.x);
    float high = min(float(row) + 0.5, heights.y);
    if (high <= low) continue;
    vec2 band = apertureBand(low, high, r);
    if (band.y <= band.x) continue;
    float middle = gl_FragCoord.x + 0.5 * (band.x + band.y) * U_COLOR2.z;
    float width = max((band.y - band.x) * U_COLOR2.z, 1.0);
    sum += rowSum(middle - 0.5 * width, middle + 0.5 * width, at.y + row) * (band.y - band.x) * (high - low) / width;
  }
  sum = mix(prepared(texelFetch(uTex1, at, 0)), sum / apertureArea(r), share);
  float alpha = clamp(sum.a, 0.0, 1.0);
  outColor = alpha > 1e-6 ? vec4(max(sum.rgb, 0.0) / sum.a, alpha) : vec4(0.0);
}
`

const ROUND_GLSL = `float apertureArea(float r) { return PI * r * r; }
vec2 apertureHeights(float r) { return vec2(-r, r); }
vec2 apertureBand(float low, float high, float r) {
  return vec2(-1.0, 1.0) * (circleArea(high, r) - circleArea(low, r)) / (high - low);
}
`

const BLADES_GLSL = `${APERTURE_GLSL}
int bladeCount() { return int(min(U_PARAMS0.y + 0.5, 32.0)); }
float apertureArea(float r) { return 0.5 * float(bladeCount()) * r * r * sin(2.0 * PI / float(bladeCount())); }
vec2 apertureHeights(float r) {
  vec2 heights = vec2(r, -r);
  for (int k = 0; k < bladeCount(); k++) {
    float y = corner(k, bladeCount(), r).y;
    heights = vec2(min(heights.x, y), max(heights.y, y));
  }
  return heights;
}
vec2 apertureBand(float low, float high, float r) { return polygonBand(low, high, bladeCount(), r); }
`

const apertureOf = (key: string, glsl: string) => ({ key, denseKey: `${key}-dense`, glsl: depthOfFieldFrag(glsl) })
const ROUND = apertureOf('depth-of-field', ROUND_GLSL)
const WITH_BLADES = apertureOf('depth-of-field-blades', BLADES_GLSL)

/** The aperture of a camera, for the renderer of lens blurs. */
export function depthOfFieldAperture(blades: number): typeof ROUND {
  return blades >= 2.5 ? WITH_BLADES : ROUND
}
