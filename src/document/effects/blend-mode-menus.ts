import type { BlendMode } from '../records/layer-types.ts'

/** The blend modes of layers in menu order. */
export const BLEND_MODES: readonly BlendMode[] = [
  'normal',
  'dissolve',
  'darken',
  'multiply',
  'color-burn',
  'linear-burn',
  'darker-color',
  'add',
  'lighten',
  'screen',
  'color-dodge',
  'lighter-color',
  'overlay',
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

/** How menus group the modes of layers and effects alike, by label. */
const BLEND_MODE_FAMILIES: readonly (readonly string[])[] = [
  ['None', 'Blend', 'Normal', 'Composite', 'Cutout', 'Dissolve', 'Dancing Dissolve'],
  ['Darken', 'Multiply', 'Color Burn', 'Classic Color Burn', 'Linear Burn', 'Darker Color'],
  ['Add', 'Lighten', 'Screen', 'Color Dodge', 'Classic Color Dodge', 'Linear Dodge', 'Lighter Color'],
  ['Overlay', 'Soft Light', 'Hard Light', 'Linear Light', 'Vivid Light', 'Pin Light', 'Hard Mix'],
  ['Difference', 'Classic Difference', 'Exclusion', 'Subtract', 'Divide'],
  ['Hue', 'Saturation', 'Color', 'Luminosity'],
]

interface MenuPlace {
  family: number
  position: number
}

const MENU_PLACES: ReadonlyMap<string, MenuPlace> = new Map(
  BLEND_MODE_FAMILIES.flatMap((labels, family) =>
    labels.map((label, position): [string, MenuPlace] => [label.toLowerCase(), { family, position }]),
  ),
)

export interface MenuOption {
  value: string
  label: string
  separatorBefore?: boolean
}

export function blendModeLabel(mode: string): string {
  return mode
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ')
}

const BLEND_MODE_PARAM_LABELS = new Set(['blend mode', 'blending mode', 'transfer mode', 'light reception'])

/** Whether a parameter with this label picks a blend mode, so that its menu is grouped. */
export function isBlendModeLabel(label: string): boolean {
  return BLEND_MODE_PARAM_LABELS.has(label.trim().toLowerCase())
}

/** Copies of the options in menu order, with separators; null when a label is no blend mode. */
export function groupBlendModeOptions(options: readonly MenuOption[]): MenuOption[] | null {
  const placed: { option: MenuOption; place: MenuPlace }[] = []
  for (const option of options) {
    const place = MENU_PLACES.get(option.label.toLowerCase())
    if (!place) return null
    placed.push({ option, place })
  }
  placed.sort((a, b) => a.place.family - b.place.family || a.place.position - b.place.position)
  return placed.map(({ option: { value, label }, place }, index) => {
    const startsFamily = index > 0 && placed[index - 1]?.place.family !== place.family
    return startsFamily ? { value, label, separatorBefore: true } : { value, label }
  })
}
