import type { ReactNode } from 'react'
import styles from './toolbar.module.css'

interface SwitchButtonProps {
  /** Unset for what only happens once. */
  pressed?: boolean | undefined
  label: string
  title: string
  onClick: () => void
  disabled?: boolean | undefined
  children: ReactNode
}

/** A round button that is on or off. */
export function SwitchButton({ pressed, label, title, onClick, disabled, children }: SwitchButtonProps) {
  return (
    <button
      type="button"
      className={styles.roundButton}
      aria-pressed={pressed}
      aria-label={label}
      title={title}
      disabled={disabled}
      onClick={onClick}
    >
      {children}
    </button>
  )
}
