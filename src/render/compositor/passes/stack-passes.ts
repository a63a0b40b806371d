import type { RenderTarget, RunPass } from '../engine/frame-types.ts'
import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../gpu/pass-glsl.ts'
import { type Drawing, SHOWN_GLSL } from './drawing.ts'
import { packSlots } from './pass-uniforms.ts'

// uTex0 a layer's finished picture, straight, in the same buffer.
const LAYER_FRAG = `${PASS_HEAD_GLSL}
void main() {
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  outColor = vec4(c.rgb, c.a * ${SHOWN_GLSL});
}
`

/** A layer that has been drawn already; null when it is empty. */
export function pictureDrawing(picture: RenderTarget): Drawing | null {
  const { drawn: region } = picture
  return (
    region && {
      key: 'stacked-layer',
      source: LAYER_FRAG,
      uniforms: packSlots({}),
      inputs: [picture.drawnTexture],
      region,
    }
  )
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
  else pass(output, 'straighten-stack', STRAIGHTEN_FRAG, packSlots({}), [layers], { region })
}
