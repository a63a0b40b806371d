import type { Vec2 } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL, SAMPLE_STRAIGHT_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { intersectPixels, touchedPixels } from '../../gpu/pixel-rect.ts'

// uTex0 a straight-alpha picture; 8, 9 the target's size.
const COPY_FRAG = `${PASS_HEAD_GLSL}${SAMPLE_STRAIGHT_GLSL}
void main() { outColor = sampleStraight(uTex0, gl_FragCoord.xy / U_SIZE.xy * vec2(textureSize(uTex0, 0))); }
`

// uTex0 another window of the same picture; 20, 21 where in it the output begins, in whole pixels.
const CROP_FRAG = `${PASS_HEAD_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy) + ivec2(U_PARAMS0.xy);
  bool isInside = all(lessThan(at, textureSize(uTex0, 0))) && all(greaterThanEqual(at, ivec2(0)));
  outColor = isInside ? texelFetch(uTex0, at, 0) : vec4(0.0);
}
`

/** Copies a picture, stretched to the output's size when that is another. */
export function runCopy(pass: RunPass, source: RenderTarget, output: RenderTarget): void {
  const isSameSize = source.width === output.width && source.height === output.height
  const region = isSameSize ? source.drawn : undefined
  pass(output, 'copy', COPY_FRAG, packSlots({ 8: [output.width, output.height] }), [source.texture], { region })
}

/**
 * Moves a picture between buffers that show different windows of it, pixel for pixel. The output begins at (left, top)
 * of the source: positive for the frame within a padded buffer, negative for a small window within the frame.
 */
export function runCrop(pass: RunPass, source: RenderTarget, output: RenderTarget, left: number, top: number): void {
  const drawn = source.drawn && { ...source.drawn, x: source.drawn.x - left, y: source.drawn.y - top }
  const region = intersectPixels(drawn, { x: 0, y: 0, w: output.width, h: output.height })
  pass(output, 'pad-crop', CROP_FRAG, packSlots({ 20: [left, top] }), [source.drawnTexture], { region })
}

// uTex0 a picture; 20, 21 by how much each side is divided, 1 or 2. Writes premultiplied colour.
const HALVE_FRAG = `${PASS_HEAD_GLSL}
void main() { outColor = texture(uTex0, gl_FragCoord.xy * U_PARAMS0.xy / vec2(textureSize(uTex0, 0))); }
`
const HALVE_STRAIGHT_FRAG = `${PASS_HEAD_GLSL}${SAMPLE_STRAIGHT_GLSL}
void main() { outColor = premultiplied(sampleStraight(uTex0, gl_FragCoord.xy * U_PARAMS0.xy)); }
`

/** Averages pairs of pixels along the sides whose divisor is 2. The output is premultiplied. */
export function runHalve(
  pass: RunPass,
  { target, isPremultiplied }: { target: RenderTarget; isPremultiplied: boolean },
  output: RenderTarget,
  { x, y }: Vec2,
): void {
  const { drawn } = target
  const halved = drawn && { x: drawn.x / x, y: drawn.y / y, w: drawn.w / x, h: drawn.h / y }
  const region = halved && touchedPixels(halved, output.width, output.height)
  const [key, source] = isPremultiplied ? ['halve', HALVE_FRAG] : ['halve:straight', HALVE_STRAIGHT_FRAG]
  pass(output, key, source, packSlots({ 20: [x, y] }), [target.texture], { region })
}
