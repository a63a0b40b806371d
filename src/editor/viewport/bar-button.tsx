import type { ReactNode } from 'react'
import styles from './viewport-footer.module.css'

interface BarButtonProps {
  /** Its name, and its tooltip unless there is a `title`. */
  label: string
  title?: string
  pressed?: boolean
  disabled?: boolean
  /** It can be switched, but has no effect at present. */
  isDimmed?: boolean
  onClick: () => void
  children: ReactNode
}

/** A button with an icon in the footer of a view. */
export function BarButton({ label, title = label, pressed, disabled, isDimmed, onClick, children }: BarButtonProps) {
  return (
    <button
      type="button"
      className={styles.button}
      aria-label={label}
      title={title}
      aria-pressed={pressed}
      disabled={disabled}
      data-dimmed={isDimmed || undefined}
      onClick={onClick}
    >
      {children}
    </button>
  )
}
