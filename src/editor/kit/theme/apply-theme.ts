import {
  readThemeSettings,
  sanitizeThemeSettings,
  saveThemeSettings,
  type ThemeSettings,
} from '../../../document/color/theme-settings.ts'
import { accentById } from '../../../document/color/accent-palette.ts'
import { computeThemeTokens } from '../../../document/color/theme-tokens.ts'

/** Recolours the whole interface at once and remembers the settings. */
export function applyTheme(settings: ThemeSettings, { persist = true }: { persist?: boolean } = {}) {
  const valid = sanitizeThemeSettings({ ...settings, accent: accentById(settings.accent).id })
  const { style } = document.documentElement
  for (const [token, value] of computeThemeTokens(valid)) style.setProperty(token, value)
  if (persist) saveThemeSettings(valid)
}

export function applyStoredTheme() {
  applyTheme(readThemeSettings(), { persist: false })
}
