import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import type { Drawing } from './drawing.ts'
import { alignedDrawing } from './textured-passes.ts'

/** A layer that has been drawn already. */
export function pictureDrawing(picture: RenderTarget): Drawing {
  return alignedDrawing(picture.drawnTexture, { x: 0, y: 0 }, picture.drawn, false)
}

// uTex0 layers over each other, premultiplied.
const STRAIGHTEN_FRAG = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
void main() { outColor = straight(texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0)); }
`

// As above; uTex1 what lies below them, straight.
const MERGE_FRAG = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  vec4 c = texelFetch(uTex0, at, 0);
  outColor = straight(c + premultiplied(texelFetch(uTex1, at, 0)) * (1.0 - c.a));
}
`

/** Turns a region of premultiplied colour into straight colour. */
export function runStraighten(pass: RunPass, layers: WebGLTexture, output: RenderTarget, region: Rect | null): void {
  pass(output, 'straighten-stack', STRAIGHTEN_FRAG, packSlots({}), [layers], { region })
}

/** Puts stacked layers over what lies below them; `backdrop` is null when that is nothing. */
export function runMergeStack(
  pass: RunPass,
  stack: RenderTarget,
  backdrop: WebGLTexture | null,
  output: RenderTarget,
): void {
  const region = stack.drawn
  const layers = stack.drawnTexture
  if (backdrop) pass(output, 'merge-stack', MERGE_FRAG, packSlots({}), [layers, backdrop], { region })
  else runStraighten(pass, layers, output, region)
}
