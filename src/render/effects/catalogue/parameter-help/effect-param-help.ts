import { BLUR_AND_TIME_HELP } from './blur-and-time-help.ts'
import { COLOUR_HELP } from './color-help.ts'
import { DISTORT_HELP } from './distort-help.ts'
import { GENERATE_HELP } from './generate-help.ts'
import { AUDIO_HELP, KEYING_AND_MASK_HELP } from './keying-and-audio-help.ts'
import { PATH_HELP } from './path-help.ts'
import { STYLIZE_HELP } from './stylize-help.ts'
import { TEXT_HELP } from './text-help.ts'
import { TRANSITION_HELP } from './transition-help.ts'

/** Maps, since ids also come from opened files. */
const EFFECT_PARAM_HELP: ReadonlyMap<string, ReadonlyMap<string, string>> = new Map(
  [
    AUDIO_HELP,
    BLUR_AND_TIME_HELP,
    COLOUR_HELP,
    DISTORT_HELP,
    GENERATE_HELP,
    KEYING_AND_MASK_HELP,
    PATH_HELP,
    STYLIZE_HELP,
    TEXT_HELP,
    TRANSITION_HELP,
  ].flatMap((table) => Object.entries(table).map(([effectId, texts]) => [effectId, new Map(Object.entries(texts))])),
)

/** For parameters that many effects share. */
const GENERIC_PARAM_HELP: ReadonlyMap<string, string> = new Map([
  ['quality', 'Sets rendering precision. Higher settings improve the result but take longer to render.'],
  ['seed', 'Sets the random pattern. Use the same value to reproduce the same variation.'],
  ['randomSeed', 'Sets the random pattern. Use the same value to reproduce the same variation.'],
  ['repeatEdge', 'Extends the outermost pixels beyond the layer bounds to prevent transparent edges.'],
  [
    'completion',
    'Sets how far the transition has progressed, from its initial state at 0% to its final state at 100%.',
  ],
  ['uniformScale', 'Links the horizontal and vertical scale values so they change together.'],
])

/** What a parameter sets, in the effect's own words or in those that hold for all. */
export function effectParamTooltip(effectId: string, { id }: { readonly id: string }): string | undefined {
  return EFFECT_PARAM_HELP.get(effectId)?.get(id) ?? GENERIC_PARAM_HELP.get(id)
}
