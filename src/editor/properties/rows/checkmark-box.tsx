/*
 * Draws a native check box with its own mark and reports the opposite of `checked`, keeping no
 * state, so the caller must pass the new value back.
 */
import { CheckMark } from '../../kit/panel/check-marks.tsx'
import styles from './enum-or-checkbox-control.module.css'

interface CheckmarkBoxProps {
  checked: boolean
  label: string
  title?: string
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A check box alone, for lines whose label stands elsewhere. */
export function CheckmarkBox({ checked, label, title, disabled, onChange }: CheckmarkBoxProps) {
  return (
    <span className={styles.checkbox} title={title}>
      <input
        type="checkbox"
        checked={checked}
        disabled={disabled}
        aria-label={label}
        onChange={() => onChange(!checked)}
        // Space belongs to playback.
        onKeyDown={(event) => {
          // Other keys pass through; Enter toggles here because browsers don't do that for check
          // boxes.
          if (event.key !== 'Enter') return
          event.preventDefault()
          event.stopPropagation()
          onChange(!checked)
        }}
      />
      <CheckMark checked={checked} />
    </span>
  )
}
