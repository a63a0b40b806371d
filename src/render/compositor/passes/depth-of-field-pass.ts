import { APERTURE_GLSL, LENS_BLUR_ROWS_GLSL } from '../../effects/shaders/lens-blur-rows.ts'

// Blurs each pixel of a projected layer by its own distance from the focus. 0 to 8 from output to flat pixels, whose
// weight w tells the depth; 9 the weight from which on nothing is visible; the radius is 12 · |10 − w · 11|, at most 13;
// 18 the aperture's width to its height, 21 its blades, 22 their rotation in radians.
const DEPTH_OF_FIELD_FRAG = `${LENS_BLUR_ROWS_GLSL}${APERTURE_GLSL}
float radiusHere() {
  float w = U_M0.z * gl_FragCoord.x + U_M1.y * gl_FragCoord.y + U_SIZE.x;
  if (w <= 0.0 || w >= U_SIZE.y) return 0.0;
  return min(U_COLOR1.x * abs(U_SIZE.z - w * U_SIZE.w), U_COLOR1.y);
}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  float r = radiusHere();
  int blades = int(clamp(floor(U_PARAMS0.y + 0.5), 0.0, 32.0));
  bool isRound = blades < 3;
  float area = isRound ? PI * r * r : 0.5 * float(blades) * r * r * sin(2.0 * PI / float(blades));
  if (r < 0.01 || area < 1e-6) {
    outColor = texelFetch(uTex1, at, 0);
    return;
  }
  float bottom = isRound ? -r : r;
  float top = -bottom;
  for (int k = 0; k < blades && !isRound; k++) {
    float y = corner(k, blades, r).y;
    bottom = min(bottom, y);
    top = max(top, y);
  }
  int reach = int(ceil(r - 0.5));
  vec4 sum = vec4(0.0);
  for (int row = max(-reach, -at.y); row <= reach; row++) {
    float low = max(float(row) - 0.5, bottom);
    float high = min(float(row) + 0.5, top);
    if (high <= low) continue;
    float mean = isRound ? (circleArea(high, r) - circleArea(low, r)) / (high - low) : 0.0;
    vec2 band = isRound ? vec2(-mean, mean) : polygonBand(low, high, blades, r);
    if (band.y <= band.x) continue;
    float middle = gl_FragCoord.x + 0.5 * (band.x + band.y) * U_COLOR2.z;
    float width = max((band.y - band.x) * U_COLOR2.z, 1.0);
    sum += rowSum(middle - 0.5 * width, middle + 0.5 * width, at.y + row) * (band.y - band.x) * (high - low) / width;
  }
  float alpha = clamp(sum.a / area, 0.0, 1.0);
  outColor = alpha > 1e-6 ? vec4(max(sum.rgb, 0.0) / sum.a, alpha) : vec4(0.0);
}
`

/** The aperture of a camera, for the renderer of lens blurs. */
export const DEPTH_OF_FIELD_APERTURE = {
  key: 'depth-of-field',
  denseKey: 'depth-of-field-dense',
  glsl: DEPTH_OF_FIELD_FRAG,
}
