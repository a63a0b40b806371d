import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'

/** How many lines one pass cuts along. */
export const CUTS_PER_PASS = 6

// uTex0 a projected layer, straight; 0 to 2 the line on whose far side distances turn round, 3 the number of cuts,
// then four numbers for each cut: its line with a unit normal, and whether its edge is smooth; 28 the layer's opacity.
// The other edge lets through what is missing under the smooth one that will lie over it, so that no seam shows.
const BSP_CUT_FRAG = `${PASS_HEAD_GLSL}
void main() {
  vec3 p = vec3(gl_FragCoord.xy, 1.0);
  float side = dot(U_M0.xyz, p) < 0.0 ? -1.0 : 1.0;
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  float coverage = 1.0;
  int count = int(U_M0.w + 0.5);
  for (int k = 1; k <= count; k++) {
    float kept = clamp(dot(uBlock[k].xyz, p) * side + 0.5, 0.0, 1.0);
    coverage *= uBlock[k].w > 0.5 || kept <= 0.0 ? kept : kept / (1.0 - c.a * U_PARAMS2.x * (1.0 - kept));
  }
  outColor = coverage > 0.0 ? vec4(c.rgb, c.a * coverage) : vec4(0.0);
}
`

/** A line a·x + b·y + c in buffer pixels with (a, b) of unit length; the positive side is kept. */
export interface PixelCut {
  line: readonly [a: number, b: number, c: number]
  isSoft: boolean
}

interface DepthCut {
  layer: RenderTarget
  output: RenderTarget
  /** Where it is negative, distances count the other way round. */
  sideLine: readonly [number, number, number]
  /** Six at most. */
  cuts: readonly PixelCut[]
  /** With which the pieces will be drawn; 1 by default. */
  opacity?: number
  /** Outside of which nothing is left; everything by default. */
  region?: Rect | null
}

/** Keeps what lies on the positive side of some lines. */
export function runDepthCut(
  pass: RunPass,
  { layer, output, sideLine, cuts, opacity = 1, region = layer.drawn }: DepthCut,
): void {
  if (cuts.length > CUTS_PER_PASS) throw new RangeError(`${cuts.length} cuts in one pass`)
  const lines = cuts.flatMap(({ line, isSoft }) => [...line, isSoft ? 1 : 0])
  const uniforms = packSlots({ 0: [...sideLine, cuts.length, ...lines], 28: opacity })
  pass(output, 'bsp-cut', BSP_CUT_FRAG, uniforms, [layer.drawnTexture], { region })
}
