/*
 * Draws a toggle button that keeps no state of its own: `isPicking` from the parent sets both the
 * pressed look and whether a click calls `onCancel` or `onStart`, so the parent must update it
 * after either call.
 */
import { Pipette } from 'lucide-react'
import { ICON_BUTTON_CLASS } from '../../kit/button-classes.ts'
import styles from './pick-button.module.css'

interface PickButtonProps {
  isPicking: boolean
  label: string
  title: string
  disabled?: boolean
  onStart: () => void
  onCancel: () => void
}

/** Lets the user pick something elsewhere in the editor, or ends that. */
export function PickButton({ isPicking, label, title, disabled, onStart, onCancel }: PickButtonProps) {
  return (
    <span className={styles.place} title={title}>
      <button
        type="button"
        className={ICON_BUTTON_CLASS}
        data-pick-trigger=""
        aria-pressed={isPicking}
        aria-label={label}
        disabled={disabled}
        onClick={isPicking ? onCancel : onStart}
      >
        <Pipette aria-hidden />
      </button>
    </span>
  )
}
