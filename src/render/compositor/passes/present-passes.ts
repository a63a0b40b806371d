import type { Color } from '../../../document/records/value-types.ts'
import type { OutsideTarget, RunPass } from '../engine/frame-types.ts'
import { PASS_HEAD_GLSL, SAMPLE_STRAIGHT_GLSL } from '../gpu/pass-glsl.ts'
import { packSlots } from './pass-uniforms.ts'

const POSITION_GLSL = `uniform float uFlipY;
vec2 framePosition() {
  vec2 uv = gl_FragCoord.xy / U_SIZE.xy;
  return vec2(uv.x, mix(uv.y, 1.0 - uv.y, uFlipY));
}
`

// uTex0 the finished frame, straight; 8, 9 the surface's size, 12 to 15 the background. Writes premultiplied colour.
const BLIT_FRAG = `${PASS_HEAD_GLSL}${SAMPLE_STRAIGHT_GLSL}${POSITION_GLSL}
void main() {
  vec4 c = sampleStraight(uTex0, framePosition() * vec2(textureSize(uTex0, 0)));
  vec4 background = premultiplied(U_COLOR1);
  outColor = premultiplied(c) + background * (1.0 - c.a);
}
`

// uTex0 a frame that was presented before, premultiplied; 8, 9 the surface's size.
const BLIT_PREMULTIPLIED_FRAG = `${PASS_HEAD_GLSL}${POSITION_GLSL}
void main() { outColor = texture(uTex0, framePosition()); }
`

/** Shows a finished frame over a background, on a surface that holds premultiplied colour. */
export function presentFrame(pass: RunPass, frame: WebGLTexture, target: OutsideTarget, { r, g, b, a }: Color): void {
  const uniforms = packSlots({ 8: [target.width, target.height], 12: [r, g, b, a] })
  pass(target, 'blit', BLIT_FRAG, uniforms, [frame], { flipY: target.flipY ?? false })
}

/** Shows a frame that was presented and kept. */
export function presentPremultiplied(pass: RunPass, frame: WebGLTexture, target: OutsideTarget): void {
  const uniforms = packSlots({ 8: [target.width, target.height] })
  pass(target, 'blit-premultiplied', BLIT_PREMULTIPLIED_FRAG, uniforms, [frame], { flipY: target.flipY ?? false })
}
