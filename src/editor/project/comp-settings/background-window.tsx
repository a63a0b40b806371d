import { ColorPicker } from '../../properties/color/color-picker.tsx'
import { SegmentedControl } from '../../kit/controls/segmented-control.tsx'
import { FloatingWindow } from '../../kit/windows/floating-window.tsx'
import type { CompSettingsForm } from './comp-settings-form.ts'
import styles from './comp-settings.module.css'
import type { FormChange } from './use-form-history.ts'

interface BackgroundWindowProps {
  form: CompSettingsForm
  change: (change: FormChange, source?: string) => void
  onClose: () => void
}

const MODES = [
  { value: 'none', label: 'None' },
  { value: 'solid', label: 'Solid' },
] as const

export function BackgroundWindow({ form, change, onClose }: BackgroundWindowProps) {
  return (
    <FloatingWindow
      title="Background Color"
      initialX={Math.max(16, innerWidth / 2 + 300)}
      initialY={96}
      width={340}
      persistKey="comp-settings-bg"
      onClose={onClose}
    >
      <SegmentedControl
        ariaLabel="Background color type"
        className={styles.modes}
        value={form.bgMode}
        options={MODES}
        onChange={(bgMode) => change({ bgMode })}
      />
      {form.bgMode === 'none' ? (
        <p className={styles.note}>Transparent background</p>
      ) : (
        <ColorPicker
          value={form.bgColor}
          showOpacity={false}
          onChange={(color) => change({ bgColor: { ...color, a: 1 } }, 'drag')}
        />
      )}
    </FloatingWindow>
  )
}
