import { blendModeLabel } from '../../../document/effects/blend-mode-menus.ts'
import type { EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import { BLEND_MODE_CODES, type BlendMode } from '../../../document/records/layer-types.ts'
import { optionCodeLookup } from './param-values.ts'
import { HELP_BLEND_MODE } from './shared-help.ts'

/** The order is stored: an effect keeps its blend mode as an index into this list. */
export const EFFECT_BLEND_MODES: readonly BlendMode[] = [
  'normal',
  'add',
  'screen',
  'multiply',
  'overlay',
  'lighten',
  'darken',
  'color-burn',
  'linear-burn',
  'darker-color',
  'color-dodge',
  'lighter-color',
  'soft-light',
  'hard-light',
  'vivid-light',
  'linear-light',
  'pin-light',
  'hard-mix',
  'difference',
  'exclusion',
  'subtract',
  'divide',
  'hue',
  'saturation',
  'color',
  'luminosity',
]

const EFFECT_BLEND_MODE_NAMES: readonly string[] = EFFECT_BLEND_MODES.map(blendModeLabel)
const EFFECT_BLEND_MODE_CODES: readonly number[] = EFFECT_BLEND_MODES.map((mode) => BLEND_MODE_CODES[mode])

/** What the simpler menus of generators offer. */
export const BASIC_BLEND_MODE_NAMES: readonly string[] = EFFECT_BLEND_MODE_NAMES.slice(0, 7)

/** In the order of the compositor's codes, for effects that store the code itself. */
export const COMPOSITOR_BLEND_MODE_NAMES: readonly string[] = Object.keys(BLEND_MODE_CODES)
  .filter((mode) => mode !== 'dissolve')
  .map(blendModeLabel)

/** The compositor's code of a stored blend mode. */
export const effectBlendModeCode = optionCodeLookup(EFFECT_BLEND_MODE_CODES)

export const BLEND_MODE_PARAM: EffectParamDefinition = {
  id: 'blend',
  name: 'Blend Mode',
  type: 'enum',
  options: EFFECT_BLEND_MODE_NAMES,
  default: 0,
  tooltip: HELP_BLEND_MODE,
}

interface BlendModeOptions {
  options: readonly string[]
  /** The code of each option, in the same order; negative codes are modes of the effect's own. */
  canon: readonly number[]
}

/** The options that an effect had first, followed by every common mode that they lack. */
function mergeBlendModeOptions(own: readonly (readonly [label: string, code: number])[]): BlendModeOptions {
  const ownLabels = new Set(own.map(([label]) => label))
  const added = EFFECT_BLEND_MODE_NAMES.flatMap((label, index): [string, number][] =>
    ownLabels.has(label) ? [] : [[label, EFFECT_BLEND_MODE_CODES[index] ?? 0]],
  )
  const all = [...own, ...added]
  return { options: all.map(([label]) => label), canon: all.map(([, code]) => code) }
}

export const LIGHT_RAYS_TRANSFER_MODES = mergeBlendModeOptions([
  ['None', -1],
  ['Add', -2],
  ['Lighten', 6],
  ['Screen', 2],
])

export const LIGHT_SWEEP_RECEPTION_MODES = mergeBlendModeOptions([
  ['Add', -1],
  ['Composite', -2],
  ['Cutout', -3],
])
