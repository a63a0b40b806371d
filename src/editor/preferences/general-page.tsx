import { useState } from 'react'
import { readThemeSettings, sanitizeThemeSettings, type ThemeSettings } from '../../document/color/theme-settings.ts'
import { ReducedMotionStore, systemPrefersReducedMotion } from '../kit/reduced-motion.ts'
import { SettingsPage, SettingsSection } from '../kit/settings/settings-form.tsx'
import { applyTheme } from '../kit/theme/apply-theme.ts'
import { useStore } from '../kit/use-store.ts'
import { SmoothZoomStore } from '../kit/zoom/smooth-zoom-preference.ts'
import { InspectorMultipleStore } from '../services/preferences/inspector-multiple-store.ts'
import { CheckboxRow } from './checkbox-row.tsx'
import { PropValueColorsSection, ThemeSection } from './theme-sections.tsx'

export function GeneralPreferencesPage() {
  const [theme, setTheme] = useState(readThemeSettings)
  function changeTheme(change: Partial<ThemeSettings>) {
    const changed = sanitizeThemeSettings({ ...theme, ...change })
    setTheme(changed)
    applyTheme(changed)
  }
  return (
    <SettingsPage>
      <InterfaceSection />
      <ThemeSection theme={theme} onChange={changeTheme} />
      <PropValueColorsSection theme={theme} onChange={changeTheme} />
    </SettingsPage>
  )
}

function InterfaceSection() {
  const { choice, reduced } = useStore(ReducedMotionStore)
  const { multiple } = useStore(InspectorMultipleStore)
  const { enabled: isSmooth } = useStore(SmoothZoomStore)
  const [isSystemReduced] = useState(systemPrefersReducedMotion)
  const motionNote =
    choice === null && isSystemReduced
      ? 'Currently following your system setting.'
      : "Your own animations aren't affected."
  return (
    <SettingsSection title="Interface">
      <CheckboxRow
        label="Reduce animations"
        description={`Turn off interface motion. ${motionNote}`}
        checked={reduced}
        onChange={ReducedMotionStore.setReduced}
      />
      <CheckboxRow
        label="Multiple inspector panels"
        description="Keep multiple inspector sections expanded at the same time."
        checked={multiple}
        onChange={InspectorMultipleStore.setMultiple}
      />
      <CheckboxRow
        label="Smooth zoom"
        description="Ease wheel and trackpad zoom in all viewers."
        checked={isSmooth && !reduced}
        disabled={reduced}
        onChange={SmoothZoomStore.setEnabled}
      />
    </SettingsSection>
  )
}
