import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import styles from './windows.module.css'

interface ModalBackdropProps {
  onCancel: () => void
  /** A card, which is centred. A floating window is rendered after the backdrop instead. */
  children?: ReactNode
}

/** Dims the editor beneath a modal window. */
export function ModalBackdrop({ onCancel, children }: ModalBackdropProps) {
  return createPortal(
    <div
      className={styles.backdrop}
      aria-hidden={children ? undefined : true}
      // Not at the click, which also ends a drag or a selection of text that was drawn out of the card.
      onMouseDown={(event) => event.target === event.currentTarget && onCancel()}
    >
      {children}
    </div>,
    document.body,
  )
}
