import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import { multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import {
  PASS_HEAD_GLSL,
  SAMPLE_STRAIGHT_GLSL,
  TO_LOCAL_GLSL,
  ALPHA_GLSL,
  placedVertexGlsl,
} from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import { type Drawing, SHOWN_GLSL } from './drawing.ts'

/** What a texture holds. */
interface ContentKind {
  /** Uploads are premultiplied and stay so until they are filtered. */
  isPremultiplied: boolean
  /** Linear light, to be shown with a gamma of 2.2. */
  isLinear: boolean
  /**
   * Each pixel shows the mean of all texels that it covers, so that a picture of any size is as sharp as it can be.
   * Slightly: it spans at most three, of the picture itself, of one mipmap or of two that are mixed.
   */
  shrunk: '' | ':slightly-shrunk' | ':of-mipmap' | ':between-mipmaps' | ':shrunk'
}

// Content is found in texels; of a shrunk picture, where the pixel's first corner lies.
const vertexSource = (kind: ContentKind) =>
  placedVertexGlsl(
    `out vec2 vInLayer;
out vec2 vInContent;
flat out vec4 vBorder;
flat out vec4 vSpan;
flat out vec2 vTexel;
${TO_LOCAL_GLSL}`,
    `  vec2 size = vec2(textureSize(uTex0, ${kind.shrunk ? 'int(U_PARAMS0.x)' : '0'}));
  vec2 spanned = max(size * vec2(length(U_PARAMS1.xz), length(U_PARAMS1.yw)), 1.0);
  vInLayer = toLocal(at);
  vInContent = size * (mat2(U_PARAMS1.xy, U_PARAMS1.zw) * at + U_PARAMS2.xy)${kind.shrunk ? ' - 0.5 * spanned' : ''};
  vBorder = vec4(U_SIZE.xy + 0.5, 2.0 * U_SIZE.xy);
  vSpan = vec4(spanned, 1.0 / spanned);
  vTexel = 1.0 / size;
`,
  )

const shrunkGlsl = (meanGlsl: string) => `${ALPHA_GLSL}
vec4 texel(vec2 at) { return textureLod(uTex0, at, U_PARAMS0.x); }
vec4 content() {
  // The same wherever in a larger buffer the pixel lies.
  vec2 from = round(vInContent * 1024.0) / 1024.0;
  vec2 first = floor(from);
  vec2 end = from - first + vSpan.xy;
  ${meanGlsl}
}
`
// Two texels each way are read at once, weighted by the GPU's filter.
const SHRUNK_GLSL = shrunkGlsl(`vec4 sum = vec4(0.0);
  for (float y = 0.0; y < end.y; y += 2.0) {
    for (float x = 0.0; x < end.x; x += 2.0) {
      vec2 at = vec2(x, y);
      vec2 second = clamp(end - at - 1.0, 0.0, 1.0);
      vec2 both = min(end - at, 1.0) - max(from - first - at, 0.0) + second;
      sum += both.x * both.y * texel((first + at + 0.5 + second / max(both, 1e-5)) * vTexel);
    }
  }
  return straight(sum * vSpan.z * vSpan.w);`)
// Of four texels each way, the last two may lie beyond the pixel.
const slightlyShrunkGlsl = (nextMipmapGlsl: string, texelGlsl = 'textureLod(uTex0, at, level)') => `${ALPHA_GLSL}
vec4 read(vec2 at, float level) { return ${texelGlsl}; }
vec4 meanFrom(vec2 from, vec2 span, vec2 texel, float level) {
  vec2 first = floor(from);
  vec2 end = from - first + span;
  vec2 last = max(end - 2.0, 0.0);
  vec2 near = (first + 0.5 + min(end - 1.0, 1.0) / (span - last)) * texel;
  vec2 far = (first + 2.5 + max(end - 3.0, 0.0) / max(last, 1e-5)) * texel;
  vec2 share = last / span;
  vec4 top = mix(read(near, level), read(vec2(far.x, near.y), level), share.x);
  vec4 bottom = mix(read(vec2(near.x, far.y), level), read(far, level), share.x);
  return mix(top, bottom, share.y);
}
vec4 content() {
  // The same wherever in a larger buffer the pixel lies.
  vec2 from = round(vInContent * 1024.0) / 1024.0;
  vec4 mean = meanFrom(from, vSpan.xy, vTexel, U_PARAMS0.x);
  ${nextMipmapGlsl}
  return straight(mean);
}
`
const OF_MIPMAP_GLSL = slightlyShrunkGlsl('')
// Without a GPU, choosing a mipmap takes longer than reading it.
const SLIGHTLY_SHRUNK_GLSL = slightlyShrunkGlsl('', 'texture(uTex0, at)')
// Before a picture gets so small that the next mipmap is read, both are mixed, so that its sharpness doesn't jump.
const BETWEEN_MIPMAPS_GLSL = slightlyShrunkGlsl(`vec2 size = vec2(textureSize(uTex0, int(U_PARAMS0.x) + 1));
  vec2 halved = size * vTexel;
  vec4 next = meanFrom(from * halved, max(vSpan.xy * halved, 1.0), 1.0 / size, U_PARAMS0.x + 1.0);
  mean = mix(mean, next, U_PARAMS0.y);`)
// That filter would mix the colour of transparent texels into every edge.
const SHRUNK_STRAIGHT_GLSL = shrunkGlsl(`ivec2 border = textureSize(uTex0, 0) - 1;
  vec4 sum = vec4(0.0);
  for (float y = 0.0; y < end.y; y++) {
    for (float x = 0.0; x < end.x; x++) {
      vec2 share = min(end, vec2(x, y) + 1.0) - max(from - first, vec2(x, y));
      sum += share.x * share.y * premultiplied(texelFetch(uTex0, clamp(ivec2(first + vec2(x, y)), ivec2(0), border), 0));
    }
  }
  return straight(sum * vSpan.z * vSpan.w);`)
const PREMULTIPLIED_GLSL = `vec4 content() {
  vec4 c = textureLod(uTex0, vInContent * vTexel, 0.0);
  return vec4(c.rgb * (1.0 / max(c.a, 1e-5)), c.a);
}
`
const STRAIGHT_GLSL = `${SAMPLE_STRAIGHT_GLSL}
vec4 content() { return sampleStraight(uTex0, vInContent); }
`

// uTex0 the content. 0 to 5 from the buffer to the layer's axes, counted in buffer pixels; 8, 9 half of the content's size
// in these; 20 the mipmap of a shrunk picture, 21 the share of the next; 24 to 29 from the buffer to the texture.
const texturedFrag = (kind: ContentKind) => `${PASS_HEAD_GLSL}${SHOWN_GLSL}
in vec2 vInLayer;
in vec2 vInContent;
flat in vec4 vBorder;
flat in vec4 vSpan;
flat in vec2 vTexel;
${contentGlsl(kind)}
void main() {
  vec2 share = clamp(min(vBorder.xy - abs(vInLayer), vBorder.zw), 0.0, 1.0);
  vec4 c = content();
  ${kind.isLinear ? 'c.rgb = sign(c.rgb) * pow(abs(c.rgb), vec3(1.0 / 2.2));' : ''}
  outColor = shown(c.rgb, c.a * share.x * share.y);
}
`

function contentGlsl({ isPremultiplied, shrunk }: ContentKind): string {
  if (!shrunk) return isPremultiplied ? PREMULTIPLIED_GLSL : STRAIGHT_GLSL
  if (!isPremultiplied) return SHRUNK_STRAIGHT_GLSL
  if (shrunk === ':shrunk') return SHRUNK_GLSL
  if (shrunk === ':slightly-shrunk') return SLIGHTLY_SHRUNK_GLSL
  return shrunk === ':of-mipmap' ? OF_MIPMAP_GLSL : BETWEEN_MIPMAPS_GLSL
}

const programs = new Map<string, Pick<Drawing, 'key' | 'source' | 'vertexSource'>>()

interface PlacedContent {
  /** From pixels of the target to those of the layer, whose origin is the middle of the content. */
  toLayer: Affine2D
  /** Of the content on the layer. */
  width: number
  height: number
  /** The pixels that it touches. */
  region: Rect | null
  isPremultiplied: boolean
  isLinear?: boolean
  /** Where in the content each of the layer's pixels is read, if that isn't in its own place; the borders stay. */
  toSource?: Affine2D | undefined
  /** Of content that is shown smaller: how many texels a pixel spans, if their mean is wanted. */
  span?: number | undefined
  /** The mipmap that these are of; absent when there are none. */
  level?: number | undefined
  /** How much of the next mipmap is mixed in. */
  nextLevel?: number | undefined
}

function shrunkKind({ span = 0, level, nextLevel = 0 }: PlacedContent): ContentKind['shrunk'] {
  if (span === 0) return ''
  if (span > 3) return ':shrunk'
  if (level === undefined) return ':slightly-shrunk'
  return nextLevel > 0 ? ':between-mipmaps' : ':of-mipmap'
}

/** A picture over its rectangle on the layer. */
export function texturedDrawing(texture: WebGLTexture, content: PlacedContent): Drawing {
  const { region, isPremultiplied, isLinear = false } = content
  const shrunk = shrunkKind(content)
  const kind = { isPremultiplied, isLinear, shrunk }
  const key = `textured${isPremultiplied ? '' : ':straight'}${isLinear ? ':linear' : ''}${shrunk}`
  let program = programs.get(key)
  if (!program) programs.set(key, (program = { key, source: texturedFrag(kind), vertexSource: vertexSource(kind) }))
  return { ...program, uniforms: mappingSlots(content), inputs: [texture], region }
}

/** What is the same for all pixels is worked out once. */
function mappingSlots({ toLayer, width, height, toSource, level = 0, nextLevel = 0 }: PlacedContent): PassUniforms {
  const [a, b, c, d] = toLayer
  const pixel = { x: Math.max(1e-6, Math.hypot(a, c)), y: Math.max(1e-6, Math.hypot(b, d)) }
  const read = toSource ? multiplyAffine2D(toSource, toLayer) : toLayer
  return packSlots({
    0: multiplyAffine2D([1 / pixel.x, 0, 0, 1 / pixel.y, 0, 0], toLayer),
    8: [width / pixel.x / 2, height / pixel.y / 2],
    20: [level, nextLevel],
    24: multiplyAffine2D([1 / width, 0, 0, 1 / height, 0.5, 0.5], read),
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
