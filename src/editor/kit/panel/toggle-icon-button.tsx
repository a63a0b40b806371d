import type { MouseEvent, ReactNode } from 'react'
import styles from './toggle-icon-button.module.css'

interface ToggleIconButtonProps {
  on: boolean
  onClick: () => void
  label: string
  /** The tooltip; the label when unset. */
  title?: string
  /** The icon. */
  children: ReactNode
  /** Shown while off. Without it the icon is hidden then, and faint under the pointer. */
  offIcon?: ReactNode
  disabled?: boolean
}

function keepPrimaryPress(event: MouseEvent) {
  if (event.button === 0) event.stopPropagation()
}

/** A switch in a layer row, which notices nothing of the presses that the switch takes. */
export function ToggleIconButton(props: ToggleIconButtonProps) {
  const { on, onClick, label, title, children, offIcon, disabled } = props
  return (
    <button
      type="button"
      className={styles.toggle}
      aria-pressed={on}
      aria-label={label}
      title={title ?? label}
      disabled={disabled}
      data-faint={!on && !offIcon}
      onPointerDown={keepPrimaryPress}
      onMouseDown={keepPrimaryPress}
      onClick={(event) => {
        event.stopPropagation()
        onClick()
      }}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {on ? children : (offIcon ?? children)}
    </button>
  )
}

/** Stands where a row has no switch, so that the columns stay aligned. */
export function ToggleIconSpacer() {
  return <span className={styles.spacer} aria-hidden />
}
