import { EffectRegistry } from '../../document/effects/effect-registry.ts'
import { BLUR_MAP_PASS } from './shaders/blur-map-shader.ts'
import { BLUR_STAGE_PROGRAMS } from './shaders/blur-stage-shaders.ts'
import {
  DISTANCE_EDGE_COMPOSITE_FRAG,
  DISTANCE_EDGE_FLOOD_FRAG,
  DISTANCE_EDGE_MAX_FRAG,
  DISTANCE_EDGE_MEASURE_FRAG,
  DISTANCE_EDGE_SEED_FRAG,
} from './shaders/distance-to-edge-shaders.ts'
import {
  GLARE_COMPOSITE_FRAG,
  GLARE_DOWNSAMPLE_FRAG,
  GLARE_PREFILTER_FRAG,
  GLARE_SMOOTH_FRAG,
  GLARE_UPSAMPLE_FRAG,
} from './shaders/glow-shaders.ts'
import { LENS_BLUR_SUMS_FRAG, LENS_BLUR_WIDER_SUMS_FRAG } from './shaders/lens-blur-rows.ts'
import { LENS_BLUR_SHORT_FRAG, LENS_BLUR_UNIFORM_FRAG } from './shaders/lens-blur-shaders.ts'
import { opaqueProgram, type PassProgram, passProgram, toHdrVariant } from './shaders/pass-conventions.ts'
import { TEMPORAL_BLUR_ANALYSIS_FRAG, TEMPORAL_BLUR_APPLY_FRAG } from './shaders/temporal-blur-shaders.ts'

/** A program with a variant for float frames. */
const variant = (key: string, glsl: string, isFloat: boolean): PassProgram =>
  isFloat ? { key: `${key}-hdr`, glsl: toHdrVariant(glsl) } : { key, glsl }

const lensBlur = (isFloat: boolean): PassProgram[] => [
  { key: 'lens-blur-sums', glsl: LENS_BLUR_SUMS_FRAG },
  { key: 'lens-blur-wider-sums', glsl: LENS_BLUR_WIDER_SUMS_FRAG },
  variant('lens-blur-uniform', LENS_BLUR_UNIFORM_FRAG, isFloat),
  ...(isFloat ? [] : [{ key: 'lens-blur-short', glsl: LENS_BLUR_SHORT_FRAG }]),
]

/** Effects that have renderers name their programs themselves. These are the ones that every use of them needs. */
const RENDERER_PROGRAMS: ReadonlyMap<string, (isFloat: boolean) => PassProgram[]> = new Map([
  [
    'glow',
    (isFloat) => [
      { key: 'glare-prefilter', glsl: GLARE_PREFILTER_FRAG },
      { key: 'glare-downsample', glsl: GLARE_DOWNSAMPLE_FRAG },
      { key: 'glare-smooth', glsl: GLARE_SMOOTH_FRAG },
      { key: 'glare-upsample', glsl: GLARE_UPSAMPLE_FRAG },
      variant('glare-composite', GLARE_COMPOSITE_FRAG, isFloat),
    ],
  ],
  [
    'distance-to-edge',
    (isFloat) => [
      { key: 'distance-edge-seed', glsl: DISTANCE_EDGE_SEED_FRAG },
      { key: 'distance-edge-flood', glsl: DISTANCE_EDGE_FLOOD_FRAG },
      { key: 'distance-edge-measure', glsl: DISTANCE_EDGE_MEASURE_FRAG },
      { key: 'distance-edge-max', glsl: DISTANCE_EDGE_MAX_FRAG },
      variant('distance-edge-composite', DISTANCE_EDGE_COMPOSITE_FRAG, isFloat),
    ],
  ],
  ['lens-blur', lensBlur],
  [
    'blur-map',
    (isFloat) => [{ key: 'blur-map-blend', glsl: BLUR_MAP_PASS.glsl }, ...effectPrograms('gaussian-blur', isFloat)],
  ],
  [
    'temporal-blur',
    (isFloat) => [
      { key: 'temporal-blur-analysis', glsl: TEMPORAL_BLUR_ANALYSIS_FRAG },
      variant('temporal-blur-apply', TEMPORAL_BLUR_APPLY_FRAG, isFloat),
    ],
  ],
])

/** What an effect draws with. */
export function effectPrograms(effectId: string, isFloat: boolean): PassProgram[] {
  const own = RENDERER_PROGRAMS.get(effectId)
  if (own) return own(isFloat)
  const passes = EffectRegistry.get(effectId)?.passes ?? []
  const stages = passes.some(({ blurs }) => blurs) ? Object.values(BLUR_STAGE_PROGRAMS) : []
  const pieces = passes.flatMap((pass) => pass.pieces ?? [])
  const forOpaque = passes.flatMap((pass) => opaqueProgram(pass, isFloat) ?? [])
  return [...passes.map((pass) => passProgram(pass, isFloat)), ...forOpaque, ...pieces, ...stages]
}
