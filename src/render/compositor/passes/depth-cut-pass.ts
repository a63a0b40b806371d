import type { BlendMode } from '../../../document/records/layer-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass } from '../../gpu/gpu-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'

/** How many lines one pass cuts along. */
export const CUTS_PER_PASS = 6

interface Meeting {
  /** The shade that changes nothing below it. */
  readonly neutral: string
  /**
   * How much of what lies below is gone under an opaque layer of the colour c, from 0 to 1. Without it nothing is, and
   * the smooth edge lies below the other one: above, it would lose what goes beyond white or black.
   */
  readonly hidden?: string
}

/** The blend modes of light and shade, which act once more where they are drawn twice. */
const MEETINGS: { readonly [mode in BlendMode]?: Meeting } = {
  add: { neutral: '0.0' },
  subtract: { neutral: '0.0' },
  'color-dodge': { neutral: '0.0' },
  'color-burn': { neutral: '1.0' },
  'linear-burn': { neutral: '1.0' },
  'linear-light': { neutral: '0.5' },
  screen: { neutral: '0.0', hidden: 'c.rgb' },
  multiply: { neutral: '1.0', hidden: '1.0 - c.rgb' },
  overlay: { neutral: '0.5', hidden: 'abs(2.0 * c.rgb - 1.0)' },
  'hard-light': { neutral: '0.5', hidden: 'abs(2.0 * c.rgb - 1.0)' },
  'soft-light': { neutral: '0.5', hidden: 'abs(2.0 * c.rgb - 1.0)' },
}

// uTex0 a projected layer, straight; 0 to 2 the line on whose far side distances turn round, 3 the number of cuts,
// then four numbers for each cut: its line with a unit normal, and whether its edge is smooth; 28 the layer's opacity.
// The other edge lets through what is missing under the smooth one of the same layer, so that no seam shows.
const cutFrag = (meeting: Meeting | undefined) => `${PASS_HEAD_GLSL}
void main() {
  vec3 p = vec3(gl_FragCoord.xy, 1.0);
  float side = dot(U_M0.xyz, p) < 0.0 ? -1.0 : 1.0;
  vec4 c = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  vec3 hidden = ${meeting ? `clamp(${meeting.hidden ?? 'vec3(0.0)'}, 0.0, 1.0)` : 'vec3(1.0)'};
  vec3 strength = vec3(1.0);
  float coverage = 1.0;
  int count = int(U_M0.w + 0.5);
  for (int k = 1; k <= count; k++) {
    float kept = clamp(dot(uBlock[k].xyz, p) * side + 0.5, 0.0, 1.0);
    if (uBlock[k].w > 0.5 || kept <= 0.0) coverage *= kept;
    else {
      float over = c.a * U_PARAMS2.x * (1.0 - kept);
      coverage *= kept / (1.0 - over);
      strength *= (1.0 - over) / (1.0 - hidden * over);
    }
  }
  vec3 color = ${meeting ? `mix(vec3(${meeting.neutral}), c.rgb, strength)` : 'c.rgb'};
  outColor = coverage > 0.0 ? vec4(color, c.a * coverage) : vec4(0.0);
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
  mode?: BlendMode
  /** Outside of which nothing is left; everything by default. */
  region?: Rect | null
}

/** Keeps what lies on the positive side of some lines. */
export function runDepthCut(
  pass: RunPass,
  { layer, output, sideLine, cuts, opacity = 1, mode = 'normal', region = layer.drawn }: DepthCut,
): void {
  if (cuts.length > CUTS_PER_PASS) throw new RangeError(`${cuts.length} cuts in one pass`)
  const meeting = MEETINGS[mode]
  const isTurned = meeting !== undefined && !meeting.hidden
  const lines = cuts.flatMap(({ line, isSoft }) => [...line, isSoft === isTurned ? 0 : 1])
  const uniforms = packSlots({ 0: [...sideLine, cuts.length, ...lines], 28: opacity })
  pass(output, meeting ? `bsp-cut:${mode}` : 'bsp-cut', cutFrag(meeting), uniforms, [layer.drawnTexture], { region })
}
