import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../engine/frame-types.ts'
import { COVERAGE_GLSL, PASS_HEAD_GLSL, SAMPLE_STRAIGHT_GLSL, TO_LOCAL_GLSL, ALPHA_GLSL } from '../gpu/pass-glsl.ts'
import { type Drawing, runDrawing, SHOWN_GLSL } from './drawing.ts'
import { packSlots } from './pass-uniforms.ts'

/** What a texture holds, and how it is mapped. */
interface ContentKind {
  /** Uploads are premultiplied and stay so until they are filtered. */
  isPremultiplied: boolean
  /** Linear light, to be shown with a gamma of 2.2. */
  isLinear: boolean
  /** Stabilised footage: read through an affine, within the same borders. */
  isMoved: boolean
}

const PREMULTIPLIED_GLSL = `vec4 contentAt(vec2 uv) {
  vec4 c = texture(uTex0, uv);
  return c.a > 1e-5 ? vec4(c.rgb / c.a, c.a) : c;
}
`
const STRAIGHT_GLSL = `${SAMPLE_STRAIGHT_GLSL}
vec4 contentAt(vec2 uv) { return sampleStraight(uTex0, uv * vec2(textureSize(uTex0, 0))); }
`

// uTex0 the content; 0 to 5 buffer to layer, 8, 9 the size that it covers, 24 to 29 where moved content is read.
const texturedFrag = ({ isPremultiplied, isLinear, isMoved }: ContentKind) => `${PASS_HEAD_GLSL}
${isPremultiplied ? PREMULTIPLIED_GLSL : STRAIGHT_GLSL}${TO_LOCAL_GLSL}${COVERAGE_GLSL}
void main() {
  vec2 local = toLocal(gl_FragCoord.xy);
  float inside = coverage(local, U_SIZE.xy);
  vec2 source = ${isMoved ? 'mat2(U_PARAMS1.xy, U_PARAMS1.zw) * local + U_PARAMS2.xy' : 'local'};
  vec4 c = contentAt(clamp(source / U_SIZE.xy + 0.5, 0.0, 1.0));
  ${isLinear ? 'c.rgb = sign(c.rgb) * pow(abs(c.rgb), vec3(1.0 / 2.2));' : ''}
  outColor = inside > 1e-6 ? vec4(c.rgb, c.a * inside * ${SHOWN_GLSL}) : vec4(0.0);
}
`

const sources = new Map<string, string>()

/**
 * A picture over its rectangle on the layer. Slot 20 of the uniforms is 1 for premultiplied pictures, 21 for linear
 * light, and 30 for content that is read through the affine in 24 to 29.
 */
export function texturedDrawing(texture: WebGLTexture, uniforms: PassUniforms, region: Rect | null): Drawing {
  const [isPremultiplied, isLinear, isMoved] = [20, 21, 30].map((slot) => uniforms[slot]! > 0.5)
  const kind = { isPremultiplied: isPremultiplied!, isLinear: isLinear!, isMoved: isMoved! }
  const key = `textured${isPremultiplied ? '' : ':straight'}${isLinear ? ':linear' : ''}${isMoved ? ':moved' : ''}`
  let source = sources.get(key)
  if (!source) sources.set(key, (source = texturedFrag(kind)))
  return { key, source, uniforms, inputs: [texture], region }
}

// uTex0 a picture whose texels fall on pixels; 20, 21 where its corner lies.
const alignedFrag = (isPremultiplied: boolean) => `${PASS_HEAD_GLSL}${ALPHA_GLSL}
void main() {
  vec4 c = ${isPremultiplied ? 'straight' : ''}(texelFetch(uTex0, ivec2(gl_FragCoord.xy - U_PARAMS0.xy), 0));
  outColor = vec4(c.rgb, c.a * ${SHOWN_GLSL});
}
`
const ALIGNED_STRAIGHT = { key: 'aligned:straight', source: alignedFrag(false) }
const ALIGNED_PREMULTIPLIED = { key: 'aligned', source: alignedFrag(true) }

/** A picture that needs no smoothing, with its corner on a whole pixel. The region lies within it. */
export function alignedDrawing(
  texture: WebGLTexture,
  corner: Vec2,
  region: Rect | null,
  isPremultiplied: boolean,
): Drawing {
  const program = isPremultiplied ? ALIGNED_PREMULTIPLIED : ALIGNED_STRAIGHT
  return { ...program, uniforms: packSlots({ 20: [corner.x, corner.y] }), inputs: [texture], region }
}

/** Draws a picture at once, on a target of its own. */
export function runTextured(
  pass: RunPass,
  output: RenderTarget,
  texture: WebGLTexture,
  uniforms: PassUniforms,
  region: Rect | null,
): void {
  if (region) runDrawing(pass, output, texturedDrawing(texture, uniforms, region))
}
