import { layerPropertyAt } from '../../../document/records/layer-properties.ts'
import type { ModifierKind } from '../../../document/records/property-types.ts'
import { modifierSettingHelp } from '../modifiers/modifier-descriptions.ts'

/** What a property does, or a setting of a modifier; undefined where its name says it all. */
export function propertyHelpText(path: string, modifierKind?: ModifierKind): string | undefined {
  const setting = path.slice(path.lastIndexOf('.') + 1)
  if (modifierKind) return modifierSettingHelp(modifierKind, setting)
  return layerPropertyAt(path)?.help
}
