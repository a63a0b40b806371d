import type { Mat3 } from '../../../document/records/geometry-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { allPixels } from '../../gpu/pixel-rect.ts'

// uTex0 a flat picture, straight; 0 to 8 from output to flat pixels by columns, 9 the weight from which on nothing is
// visible. With 10 the picture goes on beyond its border, whose first and last pixels are in 12 to 15. Up to 4 × 4 samples a
// pixel where the picture is reduced, all weighted by alpha.
const PROJECT_3D_FRAG = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
vec3 project(vec2 p) { return U_M0.xyz * p.x + vec3(U_M0.w, U_M1.xy) * p.y + vec3(U_M1.zw, U_SIZE.x); }
bool isVisible(float w) { return w > 0.0 && w < U_SIZE.y; }
vec4 tap(ivec2 at, ivec2 size) {
  if (U_SIZE.z > 0.5) at = clamp(at, ivec2(U_COLOR1.xy), ivec2(U_COLOR1.zw));
  if (any(lessThan(at, ivec2(0))) || any(greaterThanEqual(at, size))) return vec4(0.0);
  return premultiplied(texelFetch(uTex0, at, 0));
}
vec4 flatAt(vec2 position) {
  ivec2 size = textureSize(uTex0, 0);
  vec2 p = clamp(position, vec2(-2.0), vec2(size) + 2.0) - 0.5;
  vec2 f = fract(p);
  ivec2 i = ivec2(floor(p));
  vec4 top = mix(tap(i, size), tap(i + ivec2(1, 0), size), f.x);
  vec4 bottom = mix(tap(i + ivec2(0, 1), size), tap(i + 1, size), f.x);
  return mix(top, bottom, f.y);
}
void main() {
  vec3 h = project(gl_FragCoord.xy);
  if (!isVisible(h.z)) {
    outColor = vec4(0.0);
    return;
  }
  vec2 b = h.xy / h.z;
  vec2 jx = (U_M0.xy - b * U_M0.z) / h.z;
  vec2 jy = (vec2(U_M0.w, U_M1.x) - b * U_M1.y) / h.z;
  // Each sample is as wide as two flat pixels, so that three for two output pixels leave no gap.
  int n = int(clamp(ceil(max(length(jx), length(jy)) / 1.5), 1.0, 4.0));
  vec4 sum = vec4(0.0);
  for (int j = 0; j < n; j++) {
    for (int i = 0; i < n; i++) {
      vec3 sampled = project(gl_FragCoord.xy + (vec2(i, j) + 0.5) / float(n) - 0.5);
      if (isVisible(sampled.z)) sum += flatAt(sampled.xy / sampled.z);
    }
  }
  outColor = straight(sum / float(n * n));
}
`

/**
 * Warps a flat picture through a homography from output to flat pixels. `weightLimit` ends what the camera sees
 * (zoom / near); without it, everything in front of the eye is visible. An endless picture repeats its border.
 */
export function runProject3D(
  pass: RunPass,
  flat: RenderTarget,
  output: RenderTarget,
  outputToFlat: Mat3,
  weightLimit = 1e30,
  region?: Rect | null,
  isEndless = false,
): void {
  const { x, y, w, h } = flat.drawn ?? allPixels(flat)
  const uniforms = packSlots({
    0: Array.from(outputToFlat),
    9: [weightLimit, Number(isEndless)],
    12: [x, y, x + w - 1, y + h - 1],
  })
  pass(output, 'project-3d', PROJECT_3D_FRAG, uniforms, [flat.texture], { region })
}
