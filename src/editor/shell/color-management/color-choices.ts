import { errorMessage } from '../../../base/error-message.ts'
import type { ColorConfigRef, ColorManagementSettings } from '../../../document/records/document-types.ts'
import {
  ocioConfigKey,
  type listBuiltinOcioConfigs,
  type LoadedColorConfig,
  type OcioConfigInfo,
} from '../../../render/compositor/color/color-configs.ts'
import {
  authoringColorSpaceName,
  defaultColorManagementSettings,
  findColorSpaceName,
  requireWorkingSpace,
} from '../../../render/compositor/color/color-space-names.ts'
import { colorSpaceProcessor, displayViewProcessor } from '../../../render/compositor/color/color-transforms.ts'
import { briefOcioFailure } from '../../../render/compositor/color/ocio-module.ts'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'

export type BuiltinConfigs = Awaited<ReturnType<typeof listBuiltinOcioConfigs>>

export const CUSTOM_CONFIG = '__custom__'

/** The view when the display offers it, else the display's own. */
export function viewOnDisplay(info: OcioConfigInfo, display: string, view: string): string {
  const views = info.views[display] ?? []
  return views.includes(view) ? view : info.defaultViews[display] || views[0] || ''
}

/** Keeps of the earlier choices what the configuration knows: an unknown name would fail every frame. */
export function adaptColorSettings(
  loaded: LoadedColorConfig,
  config: ColorConfigRef,
  previous: ColorManagementSettings | undefined,
): ColorManagementSettings {
  const { info } = loaded
  const defaults = defaultColorManagementSettings(info, config)
  if (!previous) return defaults
  const display = info.displays.includes(previous.display) ? previous.display : defaults.display
  const authoringSpace = findColorSpaceName(loaded, previous.authoringSpace)
  return {
    ...defaults,
    workingSpace: findColorSpaceName(loaded, previous.workingSpace) ?? defaults.workingSpace,
    display,
    view: viewOnDisplay(info, display, previous.view),
    ...(previous.look && info.looks.includes(previous.look) && { look: previous.look }),
    ...(authoringSpace && { authoringSpace }),
  }
}

/** Why no frame can be drawn with these choices, as when a file of the view is missing; null when they work. */
export function pipelineFailure(loaded: LoadedColorConfig, settings: ColorManagementSettings): string | null {
  try {
    const working = requireWorkingSpace(loaded, settings)
    displayViewProcessor(loaded, working, settings.display, settings.view, settings.look)
    colorSpaceProcessor(loaded, authoringColorSpaceName(loaded, settings), working)
    return null
  } catch (error) {
    return briefOcioFailure(errorMessage(error))
  }
}

export function configOptions(builtin: BuiltinConfigs | undefined, current: ColorConfigRef): SelectOption[] {
  const custom = current.kind === 'custom' ? [{ value: CUSTOM_CONFIG, label: `Custom: ${current.name}` }] : []
  if (!builtin) return custom.length > 0 ? custom : [{ value: ocioConfigKey(current), label: 'Loading…' }]
  const options = builtin
    .toSorted((a, b) => Number(b.recommended) - Number(a.recommended))
    .map(({ name, uiName, recommended }) => ({
      value: name,
      label: (recommended ? '' : 'Legacy: ') + uiName.replace(/^Academy Color Encoding System - /, 'ACES '),
    }))
  return [...custom, ...options]
}
