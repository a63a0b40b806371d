import { Check } from 'lucide-react'
import { useState } from 'react'
import { isSameValue } from '../../base/same-value.ts'
import { accentById, AccentPalette, oklchCss } from '../../document/color/accent-palette.ts'
import { colorToHex, parseHexColor } from '../../document/color/color-conversions.ts'
import {
  DEFAULT_THEME_SETTINGS,
  PROP_VALUE_COLOR_SLOTS,
  type ThemeSettings,
} from '../../document/color/theme-settings.ts'
import { derivePropValueColors } from '../../document/color/theme-tokens.ts'
import { SETTINGS_BUTTON_CLASS, SettingsRow, SettingsSection, SettingsSlider } from '../kit/settings/settings-form.tsx'
import styles from './pages.module.css'
import { SlotColorWindow } from './slot-color-window.tsx'

interface ThemeProps {
  theme: ThemeSettings
  onChange: (change: Partial<ThemeSettings>) => void
}

const SLIDERS = [
  ['brightness', 'Brightness', 'Editor surface brightness'],
  ['contrast', 'Contrast', 'Editor surface contrast'],
  ['borders', 'Borders', 'Editor border visibility'],
  ['text', 'Text', 'Editor text and icon brightness'],
  ['gutter', 'Panel gaps', 'Brightness of the gaps between panels'],
  ['neutral', 'Warm / cool', 'Surface tone (negative is warmer, positive is cooler)'],
] as const

export function ThemeSection({ theme, onChange }: ThemeProps) {
  const reset = (
    <button
      type="button"
      className={SETTINGS_BUTTON_CLASS}
      title="Reset all theme settings to their defaults"
      disabled={isSameValue(theme, DEFAULT_THEME_SETTINGS)}
      onClick={() => onChange(DEFAULT_THEME_SETTINGS)}
    >
      Reset theme
    </button>
  )
  return (
    <SettingsSection title="Theme" action={reset}>
      <SettingsRow label="Accent color" stacked>
        <div role="group" aria-label="Accent colors" className={styles.accents}>
          {AccentPalette.map((accent) => (
            <AccentSwatch
              key={accent.id}
              active={accent === accentById(theme.accent)}
              label={accent.label}
              color={oklchCss(accent)}
              onClick={() => onChange({ accent: accent.id })}
            />
          ))}
        </div>
      </SettingsRow>
      {SLIDERS.map(([field, label, ariaLabel]) => (
        <div key={field} className={styles.line}>
          <SettingsSlider
            label={label}
            ariaLabel={ariaLabel}
            value={theme[field]}
            min={-100}
            max={100}
            onChange={(value) => onChange({ [field]: value })}
          />
        </div>
      ))}
    </SettingsSection>
  )
}

interface AccentSwatchProps {
  active: boolean
  label: string
  color: string
  onClick: () => void
}

function AccentSwatch({ active, label, color, onClick }: AccentSwatchProps) {
  return (
    <button
      type="button"
      className={styles.accent}
      style={{ background: color }}
      aria-label={label}
      aria-pressed={active}
      title={label}
      onClick={onClick}
    >
      {active && <Check aria-hidden />}
    </button>
  )
}

export function PropValueColorsSection({ theme: { accent, propColors }, onChange }: ThemeProps) {
  const [open, setOpen] = useState<(typeof PROP_VALUE_COLOR_SLOTS)[number] | null>(null)
  const colors = derivePropValueColors(accent, propColors)
  const match = (
    <button
      type="button"
      className={SETTINGS_BUTTON_CLASS}
      title="Match these colors to the accent color"
      disabled={Object.keys(propColors).length === 0}
      onClick={() => onChange({ propColors: {} })}
    >
      Match accent
    </button>
  )
  return (
    <SettingsSection title="Property Value Colors" action={match}>
      <div className={styles.pairs}>
        {PROP_VALUE_COLOR_SLOTS.map((slot) => (
          <div key={slot.key} className={styles.line}>
            <button
              type="button"
              className={styles.swatch}
              style={{ background: colors[slot.key] }}
              aria-label={`Edit ${slot.label.toLowerCase()} property value color`}
              aria-pressed={open === slot}
              onClick={() => setOpen(open === slot ? null : slot)}
            />
            <span className={styles.grow}>{slot.label}</span>
            <span className={styles.sample} style={{ color: colors[slot.key] }}>
              128.0
            </span>
          </div>
        ))}
      </div>
      {open && (
        <SlotColorWindow
          label={open.label}
          persistKey="preferences-prop-value-color"
          value={{ ...(parseHexColor(colors[open.key]) ?? { r: 1, g: 1, b: 1 }), a: 1 }}
          onChange={(color) => onChange({ propColors: { ...propColors, [open.key]: `#${colorToHex(color)}` } })}
          onClose={() => setOpen(null)}
        />
      )}
    </SettingsSection>
  )
}
