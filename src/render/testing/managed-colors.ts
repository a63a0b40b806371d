import type { ColorManagementSettings } from '../../document/records/document-types.ts'
import { DEFAULT_OCIO_CONFIG, loadColorConfig } from '../compositor/color/color-configs.ts'
import { defaultColorManagementSettings } from '../compositor/color/color-space-names.ts'

/** Colour management with the first view of that name, by default the one that shows typed colours as they were typed. */
export async function managedColors(viewName = /un-?tone/i): Promise<ColorManagementSettings> {
  const config = { kind: 'builtin', name: DEFAULT_OCIO_CONFIG } as const
  const { info } = await loadColorConfig(config)
  const settings = defaultColorManagementSettings(info, config)
  const view = info.views[settings.display]!.find((name) => viewName.test(name))!
  return { ...settings, enabled: true, view }
}
