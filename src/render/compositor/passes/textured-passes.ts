import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../engine/frame-types.ts'
import { COVERAGE_GLSL, PASS_HEAD_GLSL, SAMPLE_STRAIGHT_GLSL, TO_LOCAL_GLSL } from '../gpu/pass-glsl.ts'

const CONTENT_GLSL = `${SAMPLE_STRAIGHT_GLSL}${TO_LOCAL_GLSL}${COVERAGE_GLSL}
vec4 contentAt(vec2 uv) {
  uv = clamp(uv, 0.0, 1.0);
  vec4 c;
  if (U_PARAMS0.x > 0.5) {
    // Uploads are premultiplied and stay so until they are filtered.
    c = texture(uTex0, uv);
    if (c.a > 1e-5) c.rgb /= c.a;
  } else {
    c = sampleStraight(uTex0, uv * vec2(textureSize(uTex0, 0)));
  }
  if (U_PARAMS0.y > 0.5) c.rgb = sign(c.rgb) * pow(abs(c.rgb), vec3(1.0 / 2.2));
  return c;
}
`

// uTex0 the content; 0 to 5 buffer to layer, 8, 9 the size that it covers, 20 premultiplied, 21 linear light.
const TEXTURED_FRAG = `${PASS_HEAD_GLSL}${CONTENT_GLSL}
void main() {
  vec2 local = toLocal(gl_FragCoord.xy);
  float inside = coverage(local, U_SIZE.xy);
  vec4 c = contentAt(local / U_SIZE.xy + 0.5);
  outColor = inside > 1e-6 ? vec4(c.rgb, c.a * inside) : vec4(0.0);
}
`

// As above; 24 to 29 where in the frame a layer position is read, when 30 is set (stabilised footage).
const VIDEO_FRAG = `${PASS_HEAD_GLSL}${CONTENT_GLSL}
void main() {
  vec2 local = toLocal(gl_FragCoord.xy);
  float inside = coverage(local, U_SIZE.xy);
  vec2 source = local;
  if (U_PARAMS2.z > 0.5) source = mat2(U_PARAMS1.xy, U_PARAMS1.zw) * local + U_PARAMS2.xy;
  vec4 c = contentAt(source / U_SIZE.xy + 0.5);
  outColor = inside > 1e-6 ? vec4(c.rgb, c.a * inside) : vec4(0.0);
}
`

/** Draws a picture over its rectangle on the layer. */
export function runTextured(
  pass: RunPass,
  output: RenderTarget,
  texture: WebGLTexture,
  uniforms: PassUniforms,
  region: Rect | null,
): void {
  pass(output, 'textured', TEXTURED_FRAG, uniforms, [texture], { region })
}

export function runVideo(
  pass: RunPass,
  output: RenderTarget,
  frame: WebGLTexture,
  uniforms: PassUniforms,
  region: Rect | null,
): void {
  pass(output, 'video', VIDEO_FRAG, uniforms, [frame], { region })
}
