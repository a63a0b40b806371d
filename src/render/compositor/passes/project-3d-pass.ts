import type { Mat3 } from '../../../document/records/geometry-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL, placedVertexGlsl } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { allPixels } from '../../gpu/pixel-rect.ts'
import { type Drawing, runDrawing, SHOWN_GLSL } from './drawing.ts'

// From the target to homogeneous flat pixels, and to the distance from where the plane comes too near to be seen.
const VERTEX_SOURCE = placedVertexGlsl(
  `out vec3 vFlat;
out float vSeen;
flat out vec4 vSize;
`,
  `  vFlat = U_M0.xyz * at.x + vec3(U_M0.w, U_M1.xy) * at.y + vec3(U_M1.zw, U_SIZE.x);
  vSeen = dot(U_COLOR2.xyz, vec3(at.xy, 1.0));
  vec2 size = vec2(textureSize(uTex0, 0));
  vSize = vec4(size, 1.0 / size);
`,
)

// uTex0 a flat picture; 0 to 8 from output to flat pixels by columns, 16 to 18 the line beyond which it is visible. With
// 10 the picture goes on beyond its border, whose first and last pixels are in 12 to 15. Up to 4 × 4 samples a pixel where
// the picture is reduced, one for as many flat pixels as 11 says, all weighted by alpha. `flatAt` finds nothing beyond the
// picture.
const projectFrag = (flatAtGlsl: string) => `${PASS_HEAD_GLSL}${ALPHA_GLSL}${SHOWN_GLSL}
in vec3 vFlat;
in float vSeen;
flat in vec4 vSize;
vec4 flatAt(vec2 sampled) {
  // Towards the horizon everything is infinitely far away.
  vec2 position = clamp(sampled, vec2(-2.0), vSize.xy + 2.0);
  if (U_SIZE.z > 0.5) position = clamp(position, U_COLOR1.xy + 0.5, U_COLOR1.zw + 0.5);
  vec2 inside = clamp(min(position, vSize.xy - position) + 0.5, 0.0, 1.0);
  ${flatAtGlsl}
}
vec4 meanOfMany(vec3 dx, vec3 dy, int n) {
  vec4 sum = vec4(0.0);
  for (int j = 0; j < n; j++) {
    for (int i = 0; i < n; i++) {
      vec2 offset = (vec2(i, j) + 0.5) / float(n) - 0.5;
      vec3 sampled = vFlat + dx * offset.x + dy * offset.y;
      if (sampled.z > 0.0) sum += flatAt(sampled.xy / sampled.z);
    }
  }
  return sum / float(n * n);
}
void main() {
  float seen = clamp(vSeen + 0.5, 0.0, 1.0);
  if (vFlat.z <= 0.0 || seen <= 0.0) {
    outColor = vec4(0.0);
    return;
  }
  vec3 dx = U_M0.xyz;
  vec3 dy = vec3(U_M0.w, U_M1.xy);
  vec2 b = vFlat.xy / vFlat.z;
  vec2 jx = (dx.xy - b * dx.z) / vFlat.z;
  vec2 jy = (dy.xy - b * dy.z) / vFlat.z;
  float samples = sqrt(max(dot(jx, jx), dot(jy, jy))) / U_SIZE.w;
  float reach = abs(dx.z) + abs(dy.z);
  vec4 mean;
  if (samples <= 1.0) mean = flatAt(b);
  else if (samples <= 2.0 && vFlat.z > reach) {
    vec2 p = 0.25 * (jx + jy);
    vec2 q = 0.25 * (jx - jy);
    mean = 0.25 * (flatAt(b - p) + flatAt(b + p) + flatAt(b - q) + flatAt(b + q));
  } else mean = meanOfMany(dx, dy, int(min(ceil(samples), 4.0)));
  vec4 c = straight(mean);
  outColor = shown(c.rgb, c.a * seen);
}
`

const PROGRAM = {
  key: 'project-3d',
  vertexSource: VERTEX_SOURCE,
  source: projectFrag(`ivec2 last = ivec2(vSize.xy) - 1;
  vec2 corner = floor(position - 0.5);
  vec2 f = position - 0.5 - corner;
  ivec2 low = clamp(ivec2(corner), ivec2(0), last);
  ivec2 high = clamp(ivec2(corner) + 1, ivec2(0), last);
  vec4 top = mix(premultiplied(texelFetch(uTex0, low, 0)), premultiplied(texelFetch(uTex0, ivec2(high.x, low.y), 0)), f.x);
  vec4 bottom = mix(premultiplied(texelFetch(uTex0, ivec2(low.x, high.y), 0)), premultiplied(texelFetch(uTex0, high, 0)), f.x);
  return mix(top, bottom, f.y) * (inside.x * inside.y);`),
}
const PREMULTIPLIED_PROGRAM = {
  key: 'project-3d:premultiplied',
  vertexSource: VERTEX_SOURCE,
  source: projectFrag('return textureLod(uTex0, position * vSize.zw, 0.0) * (inside.x * inside.y);'),
}

interface ProjectedPicture {
  target: RenderTarget
  isPremultiplied?: boolean
  isEndless?: boolean
  isOutline?: boolean
}

/** Each sample is as wide as two flat pixels, so that three for two output pixels leave no gap. */
const SAMPLE_WIDTH = 1.5
/** Outlines that are drawn larger than they are seen have nothing that could get lost in one. */
const OUTLINE_SAMPLE_WIDTH = 1.85

/**
 * Where the weight reaches its limit, with distances in pixels, positive where it is less. Of an orthographic camera, which
 * stands far away, all weights are nearly the same: the GPU couldn't compare them.
 */
function lineOfWeight(outputToFlat: Mat3, limit: number): number[] {
  const [a, b, c] = [-outputToFlat[2], -outputToFlat[5], limit - outputToFlat[8]]
  const length = Math.max(Math.hypot(a, b), Math.abs(c) * 1e-9)
  return length > 0 ? [a / length, b / length, c / length] : [0, 0, -1]
}

/**
 * A flat picture warped through a homography from output to flat pixels. `weightLimit` ends what the camera sees
 * (zoom / near); without it, everything in front of the eye is visible. An endless picture repeats its border.
 */
export function projectedDrawing(
  { target: flat, isPremultiplied = false, isEndless = false, isOutline = false }: ProjectedPicture,
  outputToFlat: Mat3,
  region: Rect | null,
  weightLimit = 1e30,
): Drawing {
  const { x, y, w, h } = flat.drawn ?? allPixels(flat)
  const uniforms = packSlots({
    0: Array.from(outputToFlat),
    10: [Number(isEndless), isOutline ? OUTLINE_SAMPLE_WIDTH : SAMPLE_WIDTH],
    12: [x, y, x + w - 1, y + h - 1],
    16: lineOfWeight(outputToFlat, weightLimit),
  })
  return { ...(isPremultiplied ? PREMULTIPLIED_PROGRAM : PROGRAM), uniforms, inputs: [flat.texture], region }
}

/** Draws it at once, on all of a target. */
export function runProject3D(
  pass: RunPass,
  flat: RenderTarget,
  output: RenderTarget,
  outputToFlat: Mat3,
  weightLimit?: number,
): void {
  runDrawing(pass, output, projectedDrawing({ target: flat }, outputToFlat, allPixels(output), weightLimit))
}
