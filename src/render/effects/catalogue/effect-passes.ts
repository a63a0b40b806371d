import type { EffectPass, PictureReach } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { SPECTRUM_REACH } from '../../compositor/layer-effects/spectrum-extent.ts'
import { asNumber } from './param-values.ts'
import { temporalBlurSettings } from './temporal-blur-settings.ts'
import { ARRAY_AND_FILL_PASSES } from '../shaders/arrays-and-fill.ts'
import { BLUR_AND_SHARPEN_PASSES } from '../shaders/blur-and-sharpen.ts'
import { COLOUR_PASSES } from '../shaders/color.ts'
import { COLOUR_CORRECTION_PASSES } from '../shaders/color-correction.ts'
import { DISPLACEMENT_PASSES } from '../shaders/displacement.ts'
import { DISTORT_PASSES } from '../shaders/distort.ts'
import { GLOW_REACH } from '../shaders/glow-shaders.ts'
import { KEYING_AND_MASK_PASSES } from '../shaders/keying-and-masks.ts'
import { LIGHTING_PASSES } from '../shaders/lighting.ts'
import { NOISE_AND_SCREENING_PASSES } from '../shaders/noise-and-screening.ts'
import { PARTICLE_FIELD_PASSES } from '../shaders/particle-field.ts'
import { readsAnywhere, readsAround } from '../shaders/pass-reach.ts'
import { PROCEDURAL_PATTERN_PASSES } from '../shaders/procedural-patterns.ts'
import { STICKY_NOTE_PASSES } from '../shaders/sticky-note.ts'
import { STYLIZE_PASSES } from '../shaders/stylize.ts'
import { TRANSFORM_PASSES } from '../shaders/transform.ts'
import { TRANSITION_PASSES } from '../shaders/transitions.ts'
import { TURING_PATTERN_PASSES } from '../shaders/turing-pattern.ts'

/** Every effect that the compositor's pass loop draws, with its passes. Each family stands beside its shaders. */
export const EFFECT_PASSES: ReadonlyMap<string, readonly EffectPass[]> = new Map(
  [
    ARRAY_AND_FILL_PASSES,
    BLUR_AND_SHARPEN_PASSES,
    COLOUR_PASSES,
    COLOUR_CORRECTION_PASSES,
    DISPLACEMENT_PASSES,
    DISTORT_PASSES,
    KEYING_AND_MASK_PASSES,
    LIGHTING_PASSES,
    NOISE_AND_SCREENING_PASSES,
    PARTICLE_FIELD_PASSES,
    PROCEDURAL_PATTERN_PASSES,
    STICKY_NOTE_PASSES,
    STYLIZE_PASSES,
    TRANSFORM_PASSES,
    TRANSITION_PASSES,
    TURING_PATTERN_PASSES,
  ].flatMap((family) => Object.entries(family)),
)

/** How far effects carry a layer that are drawn in other ways. Those that aren't listed change each pixel by itself. */
export const EFFECT_REACH: ReadonlyMap<string, readonly PictureReach[]> = new Map([
  ['audio-spectrum', SPECTRUM_REACH],
  ['glow', GLOW_REACH],
  ['mesh-warp', [{ reads: readsAnywhere }]],
  ['puppet', [{ reads: readsAnywhere }]],
  [
    'distance-to-edge',
    [{ reads: readsAnywhere, staysWithin: (params: EvaluatedParams) => asNumber(params['bothSides']) < 0.5 }],
  ],
  ['temporal-blur', [{ reads: readsAround((params) => 250 * temporalBlurSettings(params).exposure) }]],
  // On an adjustment layer, the pattern grows from the whole picture.
  ['turing-pattern', [{ reads: readsAnywhere, staysWithin: () => true }]],
])
