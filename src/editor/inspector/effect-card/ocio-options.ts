/*
 * Works out the menu for an effect parameter that names something in a colour configuration: a
 * display, a view, a look or a colour space. ocioMenu has optionsOf build the list for the
 * parameter's kind and then finds the option that matches the stored name. The functions keep no
 * state, so the caller passes the loaded configuration and the stored values each time.
 */
import type { EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import type { ColorManagementSettings } from '../../../document/records/document-types.ts'
import type { LoadedColorConfig } from '../../../render/compositor/color/color-configs.ts'
import {
  findColorSpaceName,
  resolveDisplayView,
  workingColorSpaceName,
} from '../../../render/compositor/color/color-space-names.ts'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'
import { colorSpaceOptions } from '../../services/color-config.ts'

interface OcioChoice {
  effectId: string
  param: Pick<EffectParamDefinition, 'id' | 'ocio'>
  /** Empty for the automatic choice. */
  stored: string
  /** What the effect's display parameter holds. */
  display: string
  settings: ColorManagementSettings | undefined
}

/**
 * The entry with the empty value leads the list, because ocioMenu falls back to that value.
 */
const withFirst = (label: string, names: readonly string[]): SelectOption[] => [
  { value: '', label },
  ...names.map((name) => ({ value: name, label: name })),
]

function spaceOptions(loaded: LoadedColorConfig, { effectId, param, stored, settings }: OcioChoice): SelectOption[] {
  // An output space left empty on a look effect follows the input, while other empty spaces stand
  // for the working space, so the label has to differ.
  const followsInput = effectId === 'ocio-look' && param.id === 'outputSpace'
  const label = followsInput ? 'Same as input' : `Automatic (${workingColorSpaceName(loaded, settings)})`
  // A stored space that the configuration lacks gets an entry of its own. The menu then shows
  // "name (missing)" instead of passing it off as the automatic choice.
  const missing = stored && !findColorSpaceName(loaded, stored) ? [{ value: stored, label: `${stored} (missing)` }] : []
  return [{ value: '', label }, ...missing, ...colorSpaceOptions(loaded, () => true)]
}

/**
 * Kinds other than display, look and view are treated as colour spaces.
 */
function optionsOf(loaded: LoadedColorConfig, choice: OcioChoice): SelectOption[] {
  const { defaultDisplay, displays, views, looks } = loaded.info
  if (choice.param.ocio === 'display') return withFirst(`Default (${defaultDisplay})`, displays)
  if (choice.param.ocio === 'look') return withFirst(looks.length > 0 ? 'None' : 'No looks in config', looks)
  if (choice.param.ocio !== 'view') return spaceOptions(loaded, choice)
  // Views depend on the display, so the display is resolved first and the views listed are those
  // of the one that was found. If none can be resolved, "Default" is the single entry.
  const shown = resolveDisplayView(loaded, choice.display, '')
  return shown ? withFirst(`Default (${shown.view})`, views[shown.display] ?? []) : withFirst('Default', [])
}

/** What a menu offers and shows. The first option is the automatic one, which also stands for names that are unknown. */
export function ocioMenu(loaded: LoadedColorConfig, choice: OcioChoice): { options: SelectOption[]; value: string } {
  const options = optionsOf(loaded, choice)
  // A colour space may be stored under another of its names.
  const name = (choice.param.ocio === 'colorSpace' ? findColorSpaceName(loaded, choice.stored) : null) ?? choice.stored
  // A look "A" that is not in the list selects the first option. The stored name itself is not
  // changed by this.
  return { options, value: options.some(({ value }) => value === name) ? name : '' }
}
