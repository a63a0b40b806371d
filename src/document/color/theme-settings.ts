/*
 * Defines the theme settings that the user can change, and reads and saves them as JSON under one
 * key. Whatever was stored passes through `sanitizeThemeSettings`, which builds a complete object
 * field by field, so callers get whole numbers in range and well-formed colours even from damaged
 * data.
 */
import { readJsonSetting, writeJsonSetting } from '../../base/settings-storage.ts'
import { DEFAULT_ACCENT } from './accent-palette.ts'

/** The property value colours that the user may choose: plain, with keyframes, with modifiers, with both. */
export const PROP_VALUE_COLOR_SLOTS = [
  { key: 'normal', label: 'Normal', token: '--prop-value' },
  { key: 'animated', label: 'Animated', token: '--prop-value-animated' },
  { key: 'animatedModified', label: 'Animated and modified', token: '--prop-value-animated-modified' },
  { key: 'modified', label: 'Modified', token: '--prop-value-modified' },
] as const

/**
 * Derived from the table above, so a new slot there extends this type and the check of stored
 * colours too.
 */
export type PropValueColorSlot = (typeof PROP_VALUE_COLOR_SLOTS)[number]['key']
/** "#rrggbb" in lower case. */
export type PropValueColors = Record<PropValueColorSlot, string>

/** The sliders are whole numbers from −100 to 100. */
export interface ThemeSettings {
  accent: string
  neutral: number
  brightness: number
  contrast: number
  borders: number
  text: number
  gutter: number
  /**
   * A missing slot leaves that colour to be derived from the accent.
   */
  propColors: Partial<PropValueColors>
}

export const DEFAULT_THEME_SETTINGS: Readonly<ThemeSettings> = {
  accent: DEFAULT_ACCENT,
  neutral: 0,
  brightness: 0,
  contrast: 0,
  borders: 0,
  text: 0,
  gutter: 0,
  propColors: {},
}

const STORAGE_KEY = 'quorvel-theme'

/**
 * Anything but a finite number, numeric strings included, counts as 0, the neutral position.
 */
function clampThemeSlider(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 0
  return Math.min(100, Math.max(-100, Math.round(value)))
}

const clampThemeNeutral = clampThemeSlider

/**
 * Unknown keys are dropped. The accent is only checked to be a string; an id that the palette
 * lacks is kept here and resolved by `accentById`.
 */
export function sanitizeThemeSettings(stored: unknown): ThemeSettings {
  const { accent, propColors, ...sliders } = asRecord(stored)
  return {
    accent: typeof accent === 'string' ? accent : DEFAULT_ACCENT,
    neutral: clampThemeNeutral(sliders['neutral']),
    brightness: clampThemeSlider(sliders['brightness']),
    contrast: clampThemeSlider(sliders['contrast']),
    borders: clampThemeSlider(sliders['borders']),
    text: clampThemeSlider(sliders['text']),
    gutter: clampThemeSlider(sliders['gutter']),
    propColors: sanitizePropColors(propColors),
  }
}

export function readThemeSettings(): ThemeSettings {
  return readJsonSetting(STORAGE_KEY, sanitizeThemeSettings)
}

/**
 * Writes the settings as they are; repairs happen on reading.
 */
export function saveThemeSettings(settings: ThemeSettings) {
  writeJsonSetting(STORAGE_KEY, settings)
}

function sanitizePropColors(stored: unknown): Partial<PropValueColors> {
  const colors = asRecord(stored)
  const valid: Partial<PropValueColors> = {}
  // Goes by the known slots and not by the stored keys, so foreign keys never get through.
  for (const { key } of PROP_VALUE_COLOR_SLOTS) {
    const color = colors[key]
    // Short forms such as "#abc" are dropped, not expanded.
    if (typeof color === 'string' && /^#[\da-f]{6}$/i.test(color)) valid[key] = color.toLowerCase()
  }
  return valid
}

/**
 * Null and primitives become an empty record, so destructuring them can't throw and each field
 * falls back to its default.
 */
function asRecord(stored: unknown): Record<string, unknown> {
  return typeof stored === 'object' && stored !== null ? { ...stored } : {}
}
