import { registerEffectDefinitions } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { PSEUDO_EFFECT_DEFINITION } from '../../../document/effects/pseudo-effects.ts'
import { ARRAY_AND_GENERATE_EFFECTS } from './arrays-and-generate.ts'
import { AUDIO_EFFECTS } from './audio-effects.ts'
import { BLUR_AND_SHARPEN_EFFECTS } from './blur-and-sharpen.ts'
import { COLOR_CORRECTION_EFFECT } from './color-correction.ts'
import { COLOR_EFFECTS } from './color.ts'
import { DISTORT_EFFECTS } from './distort.ts'
import { KEYING_AND_MASK_EFFECTS } from './keying-and-masks.ts'
import { LIGHTING_EFFECTS } from './lighting.ts'
import { LUT_OCIO_EFFECTS } from './lut-and-ocio.ts'
import type { EffectRecord } from './param-records.ts'
import { PARTICLE_EMITTER_EFFECT } from './particle-emitter.ts'
import { PATH_EFFECTS } from './path-effects.ts'
import { PROCEDURAL_PATTERN_EFFECTS } from './procedural-patterns.ts'
import { SHARED_PARAM_HELP } from './shared-help.ts'
import { STYLIZE_EFFECTS } from './stylize.ts'
import { TEXT_EFFECTS } from './text-effects.ts'
import { TIME_EFFECTS } from './time-effects.ts'
import { TRANSITION_EFFECTS } from './transitions.ts'

/** The order in which effects are listed to formulas and AI clients. */
const EFFECT_ORDER = [
  'particle-emitter',
  'pseudo-effect',
  'wrap',
  'stick-note',
  'voronoi-mosaic',
  'hex-grid',
  'wave-texture',
  'turing-pattern',
  'average-color',
  'scribble',
  'twitch',
  'gaussian-blur',
  'lens-blur',
  'blur-map',
  'high-pass-filter',
  'sharpen',
  'unsharp-mask',
  'detail-sharpen',
  'cc-cross-blur',
  'radial-blur',
  'fast-box-blur',
  'directional-blur',
  'channel-blur',
  'zoom-blur',
  'recolor',
  'threshold',
  'invert',
  'minimax',
  'swap-channels',
  'swap-hsv',
  'color-ramp',
  'leave-color',
  'quantize',
  'levels-rgba',
  'curves',
  'brightness-contrast',
  'black-white',
  'cc-toner',
  'exposure',
  'hue-saturation',
  'glow',
  'patterned-noise',
  'pixelize',
  'sand',
  'chromatic-aberration',
  'vignette',
  'levels',
  'distance-to-edge',
  'edge-detect',
  'drop-shadow',
  'inner-shadow',
  'long-shadow',
  'emboss',
  'bulge',
  'bend',
  'fisheye',
  'mosaic',
  'warp',
  'mirror',
  'polar-coords',
  'basic-3d',
  'corner-pin',
  'ripple',
  'wave-distort',
  'turbulent-displace',
  'displacement-map',
  'tile-edges',
  'lens-distortion',
  'transform-fx',
  'linear-array',
  'radial-array',
  'path-array',
  'fill',
  'grid',
  'cc-light-rays',
  'cc-light-sweep',
  'fractal-noise',
  'grain',
  'noise-hls',
  'halftone',
  'ghosts',
  'stutter',
  'temporal-blur',
  'lut',
  'ocio-colorspace',
  'ocio-display',
  'ocio-look',
  'ocio-file',
  'corruption',
  'card-shuffle',
  'vitrification',
  'cc-grid-wipe',
  'cc-image-wipe',
  'cc-jaws',
  'eclipse',
  'cc-line-sweep',
  'cc-radial-scalewipe',
  'cc-scale-wipe',
  'alpha-twist',
  'acidic-decay',
  'clock-wipe',
  'iris-wipe',
  'linear-wipe',
  'radial-wipe',
  'venetian-blinds',
  'text-typewriter',
  'text-decode',
  'text-transform-letter',
  'text-transform-word',
  'text-random-letter',
  'text-random-word',
  'text-path',
  'text-tracking',
  'chroma-key',
  'linear-color-key',
  'color-correction',
  'dither',
  'composite',
  'alpha-offset',
  'mask',
  'stencil',
  'audio-spectrum',
  'puppet',
  'mesh-warp',
  'audio-reverb',
  'audio-delay',
  'audio-pitch',
  'audio-bitcrusher',
  'audio-distortion',
  'audio-pan',
  'audio-bass-treble',
  'inflate',
  'offset-path',
  'swiggle',
  'wave-path',
  'twist',
  'round-corners',
]

const RECORDS: ReadonlyMap<string, EffectRecord> = new Map(
  [
    PARTICLE_EMITTER_EFFECT,
    PSEUDO_EFFECT_DEFINITION,
    COLOR_CORRECTION_EFFECT,
    ...ARRAY_AND_GENERATE_EFFECTS,
    ...AUDIO_EFFECTS,
    ...BLUR_AND_SHARPEN_EFFECTS,
    ...COLOR_EFFECTS,
    ...DISTORT_EFFECTS,
    ...KEYING_AND_MASK_EFFECTS,
    ...LIGHTING_EFFECTS,
    ...LUT_OCIO_EFFECTS,
    ...PATH_EFFECTS,
    ...PROCEDURAL_PATTERN_EFFECTS,
    ...STYLIZE_EFFECTS,
    ...TEXT_EFFECTS,
    ...TIME_EFFECTS,
    ...TRANSITION_EFFECTS,
  ].map((effect) => [effect.id, effect]),
)

/** What a parameter sets, in the effect's own words or in those that hold for all. */
export function effectParamTooltip(effectId: string, { id }: { readonly id: string }): string | undefined {
  return RECORDS.get(effectId)?.params.find((param) => param.id === id)?.tooltip ?? SHARED_PARAM_HELP.get(id)
}

/** Parameters are copied, since families share some of them. */
function completeEffect(id: string): EffectDefinition {
  const effect = RECORDS.get(id)
  if (!effect) throw new Error(`The catalogue has no effect "${id}"`)
  const params = effect.params.map((param) => {
    const tooltip = effectParamTooltip(id, param)
    return tooltip === undefined ? { ...param } : { ...param, tooltip }
  })
  return { ...effect, params, passes: effect.passes ?? [] }
}

const unlisted = [...RECORDS.keys()].filter((id) => !EFFECT_ORDER.includes(id))
if (unlisted.length > 0) throw new Error(`EFFECT_ORDER lacks the effects "${unlisted.join('", "')}"`)

/** Every effect, shared by all and changed by none. */
export const BUILTIN_EFFECTS: readonly EffectDefinition[] = EFFECT_ORDER.map(completeEffect)

/** Makes the effects known to this thread. Call it once, before documents are opened. */
export function installEffectCatalogue(): void {
  registerEffectDefinitions(BUILTIN_EFFECTS)
}
