import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import { multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL, SAMPLE_STRAIGHT_GLSL, TO_LOCAL_GLSL, ALPHA_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import { type Drawing, runDrawing, SHOWN_GLSL } from './drawing.ts'

/** What a texture holds. */
interface ContentKind {
  /** Uploads are premultiplied and stay so until they are filtered. */
  isPremultiplied: boolean
  /** Linear light, to be shown with a gamma of 2.2. */
  isLinear: boolean
  /**
   * Each pixel shows the mean of all texels that it covers, so that a picture of any size is as sharp as it can be.
   * Slightly: it spans at most three.
   */
  shrunk: '' | ':slightly-shrunk' | ':shrunk'
}

const shrunkGlsl = (sumGlsl: string) => `${ALPHA_GLSL}
vec4 fourTexels(vec2 at, vec2 from, vec2 to) {
  vec2 second = clamp(to - at - 1.0, 0.0, 1.0);
  vec2 both = clamp(to - at, 0.0, 1.0) - max(from - at, 0.0) + second;
  return both.x * both.y * textureLod(uTex0, (at + 0.5 + second / max(both, 1e-5)) / vec2(textureSize(uTex0, 0)), 0.0);
}
vec4 contentAt(vec2 uv) {
  vec2 size = vec2(textureSize(uTex0, 0));
  vec2 width = max(size * vec2(length(U_PARAMS1.xz), length(U_PARAMS1.yw)), 1.0);
  // The same wherever in a larger buffer the pixel lies.
  vec2 from = round((uv * size - 0.5 * width) * 1024.0) / 1024.0;
  vec2 to = from + width;
  vec2 first = floor(from);
  vec4 sum = vec4(0.0);
  ${sumGlsl}
  return straight(sum / (width.x * width.y));
}
`
// Two texels each way are read at once, weighted by the GPU's filter. Without a loop it takes a fifth less.
const SHRUNK_GLSL = shrunkGlsl(`for (float y = first.y; y < to.y; y += 2.0)
    for (float x = first.x; x < to.x; x += 2.0) sum += fourTexels(vec2(x, y), from, to);`)
const SLIGHTLY_SHRUNK_GLSL =
  shrunkGlsl(`sum += fourTexels(first, from, to) + fourTexels(first + vec2(2.0, 0.0), from, to)
    + fourTexels(first + vec2(0.0, 2.0), from, to) + fourTexels(first + 2.0, from, to);`)
// That filter would mix the colour of transparent texels into every edge.
const SHRUNK_STRAIGHT_GLSL = shrunkGlsl(`ivec2 last = textureSize(uTex0, 0) - 1;
  for (float y = first.y; y < to.y; y++) {
    for (float x = first.x; x < to.x; x++) {
      vec2 share = min(to, vec2(x, y) + 1.0) - max(from, vec2(x, y));
      sum += share.x * share.y * premultiplied(texelFetch(uTex0, clamp(ivec2(x, y), ivec2(0), last), 0));
    }
  }`)
// Mipmaps are softer than the mean of what a pixel covers. So much finer ones are about as sharp.
const PREMULTIPLIED_GLSL = `vec4 contentAt(vec2 uv) {
  vec4 c = texture(uTex0, uv, -0.6);
  return vec4(c.rgb * (1.0 / max(c.a, 1e-5)), c.a);
}
`
const STRAIGHT_GLSL = `${SAMPLE_STRAIGHT_GLSL}
vec4 contentAt(vec2 uv) { return sampleStraight(uTex0, uv * vec2(textureSize(uTex0, 0))); }
`

// uTex0 the content. 0 to 5 from the buffer to the layer's axes, counted in buffer pixels; 8, 9 half of the content's size
// in these; 24 to 29 from the buffer to the texture.
const texturedFrag = (kind: ContentKind) => `${PASS_HEAD_GLSL}${SHOWN_GLSL}
${contentGlsl(kind)}${TO_LOCAL_GLSL}
void main() {
  vec2 share = clamp(min(U_SIZE.xy + 0.5 - abs(toLocal(gl_FragCoord.xy)), 2.0 * U_SIZE.xy), 0.0, 1.0);
  vec4 c = contentAt(mat2(U_PARAMS1.xy, U_PARAMS1.zw) * gl_FragCoord.xy + U_PARAMS2.xy);
  ${kind.isLinear ? 'c.rgb = sign(c.rgb) * pow(abs(c.rgb), vec3(1.0 / 2.2));' : ''}
  outColor = shown(c.rgb, c.a * share.x * share.y);
}
`

function contentGlsl({ isPremultiplied, shrunk }: ContentKind): string {
  if (!shrunk) return isPremultiplied ? PREMULTIPLIED_GLSL : STRAIGHT_GLSL
  if (!isPremultiplied) return SHRUNK_STRAIGHT_GLSL
  return shrunk === ':shrunk' ? SHRUNK_GLSL : SLIGHTLY_SHRUNK_GLSL
}

const sources = new Map<string, string>()

/**
 * A picture over its rectangle on the layer, for the uniforms of `baseUniforms`. Their slot 20 is 1 for premultiplied
 * pictures, 21 for linear light, and 30 for content that is read through the affine in 24 to 29, within the same
 * borders. Slot 22 says for pictures without mipmaps that are shown smaller how many texels a pixel spans.
 */
export function texturedDrawing(texture: WebGLTexture, uniforms: PassUniforms, region: Rect | null): Drawing {
  const isPremultiplied = uniforms[20]! > 0.5
  const isLinear = uniforms[21]! > 0.5
  const span = uniforms[22]!
  const shrunk = span === 0 ? '' : span > 3 ? ':shrunk' : ':slightly-shrunk'
  const kind = { isPremultiplied, isLinear, shrunk } as const
  const key = `textured${isPremultiplied ? '' : ':straight'}${isLinear ? ':linear' : ''}${shrunk}`
  let source = sources.get(key)
  if (!source) sources.set(key, (source = texturedFrag(kind)))
  return { key, source, uniforms: mappingSlots(uniforms), inputs: [texture], region }
}

/** What is the same for all pixels is worked out once. */
function mappingSlots(uniforms: PassUniforms): PassUniforms {
  const affineAt = (slot: number) => [...uniforms.subarray(slot, slot + 6)] as unknown as Affine2D
  const toLayer = affineAt(0)
  const [width, height] = [uniforms[8]!, uniforms[9]!]
  const [a, b, c, d] = toLayer
  const pixel = { x: Math.max(1e-6, Math.hypot(a, c)), y: Math.max(1e-6, Math.hypot(b, d)) }
  const toSource = uniforms[30]! > 0.5 ? multiplyAffine2D(affineAt(24), toLayer) : toLayer
  return packSlots({
    0: multiplyAffine2D([1 / pixel.x, 0, 0, 1 / pixel.y, 0, 0], toLayer),
    8: [width / pixel.x / 2, height / pixel.y / 2],
    24: multiplyAffine2D([1 / width, 0, 0, 1 / height, 0.5, 0.5], toSource),
  })
}

// uTex0 a picture whose texels fall on pixels; 20, 21 where its corner lies.
const alignedFrag = (isPremultiplied: boolean) => `${PASS_HEAD_GLSL}${SHOWN_GLSL}${ALPHA_GLSL}
void main() {
  vec4 c = ${isPremultiplied ? 'straight' : ''}(texelFetch(uTex0, ivec2(gl_FragCoord.xy - U_PARAMS0.xy), 0));
  outColor = shown(c.rgb, c.a);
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

// uTex0 a picture; 20, 21 where its corner lies, also between pixels.
const movedFrag = (colorGlsl: string) => `${PASS_HEAD_GLSL}${SHOWN_GLSL}${SAMPLE_STRAIGHT_GLSL}
void main() {
  vec2 at = gl_FragCoord.xy - U_PARAMS0.xy;
  vec4 c = ${colorGlsl};
  outColor = shown(c.rgb, c.a);
}
`
const MOVED_STRAIGHT = { key: 'moved:straight', source: movedFrag('sampleStraight(uTex0, at)') }
const MOVED_PREMULTIPLIED = {
  key: 'moved',
  source: movedFrag('straight(textureLod(uTex0, at / vec2(textureSize(uTex0, 0)), 0.0))'),
}

/** A drawn picture with transparent borders, at any place of a buffer. */
export function movedDrawing(
  { target, isPremultiplied }: { target: RenderTarget; isPremultiplied: boolean },
  corner: Vec2,
  buffer: { width: number; height: number },
): Drawing {
  const { x, y } = corner
  const { texture, width, height } = target
  const region = touchedPixels({ x, y, w: width, h: height }, buffer.width, buffer.height)
  if (Number.isInteger(x) && Number.isInteger(y)) return alignedDrawing(texture, corner, region, isPremultiplied)
  const program = isPremultiplied ? MOVED_PREMULTIPLIED : MOVED_STRAIGHT
  return { ...program, uniforms: packSlots({ 20: [x, y] }), inputs: [texture], region }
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
