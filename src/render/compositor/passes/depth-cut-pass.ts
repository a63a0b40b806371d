import type { RenderTarget, RunPass } from '../engine/frame-types.ts'
import { PASS_HEAD_GLSL } from '../gpu/pass-glsl.ts'
import { packSlots } from './pass-uniforms.ts'

/** How many lines one pass cuts along. */
export const CUTS_PER_PASS = 7

// uTex0 a projected layer, straight; 0 to 2 the line on whose far side distances turn round, 3 the number of cuts,
// then four numbers for each cut: its line with a unit normal, and whether its edge is smooth.
const BSP_CUT_FRAG = `${PASS_HEAD_GLSL}
void main() {
  vec3 p = vec3(gl_FragCoord.xy, 1.0);
  float side = dot(U_M0.xyz, p) < 0.0 ? -1.0 : 1.0;
  float coverage = 1.0;
  int count = int(U_M0.w + 0.5);
  for (int k = 1; k <= count; k++) {
    float distance = dot(uBlock[k].xyz, p) * side;
    coverage *= uBlock[k].w > 0.5 ? clamp(distance + 0.5, 0.0, 1.0) : (distance > -0.5 ? 1.0 : 0.0);
  }
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  outColor = coverage > 0.0 ? vec4(c.rgb, c.a * coverage) : vec4(0.0);
}
`

/** A line a·x + b·y + c in buffer pixels with (a, b) of unit length; the positive side is kept. */
export interface PixelCut {
  line: readonly [a: number, b: number, c: number]
  isSoft: boolean
}

/** Keeps what lies on the positive side of up to seven lines. Nothing may be left outside of the region. */
export function runDepthCut(
  pass: RunPass,
  layer: RenderTarget,
  output: RenderTarget,
  sideLine: readonly [number, number, number],
  cuts: readonly PixelCut[],
  region = layer.drawn,
): void {
  if (cuts.length > CUTS_PER_PASS) throw new RangeError(`${cuts.length} cuts in one pass`)
  const lines = cuts.flatMap(({ line, isSoft }) => [...line, isSoft ? 1 : 0])
  const uniforms = packSlots({ 0: [...sideLine, cuts.length, ...lines] })
  pass(output, 'bsp-cut', BSP_CUT_FRAG, uniforms, [layer.drawnTexture], { region })
}
