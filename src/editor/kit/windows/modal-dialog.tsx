import { X } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import { ICON_BUTTON_CLASS } from '../button-classes.ts'
import { classNames } from '../class-names.ts'
import { useModalWindow } from '../use-modal-window.ts'
import { useModalFocus } from './focus-trap.ts'
import { ModalBackdrop } from './modal-backdrop.tsx'
import { useWindowKeys } from './window-keys.ts'
import styles from './windows.module.css'

interface ModalDialogProps {
  /** Accessible name. */
  label: string
  /** Gives the card its size and layout. */
  className?: string
  /** Escape and a press beside the card. */
  onClose: () => void
  /** For a card with work in it that a stray press would throw away. */
  ignoresBackdrop?: boolean
  /** Enter, unless the control with the focus takes it. */
  onEnter?: () => void
  children: ReactNode
}

/** A card in the middle of the dimmed editor, for windows whose changes need no confirming. */
export function ModalDialog(props: ModalDialogProps) {
  const { label, className, onClose, ignoresBackdrop, onEnter = () => {}, children } = props
  const cardRef = useRef<HTMLDivElement>(null)
  useModalWindow()
  useModalFocus(cardRef)
  useWindowKeys(true, { Escape: onClose, Enter: onEnter })
  return (
    <ModalBackdrop onCancel={ignoresBackdrop ? () => {} : onClose}>
      <div
        ref={cardRef}
        role="dialog"
        aria-modal
        aria-label={label}
        tabIndex={-1}
        className={classNames(styles.dialog, className)}
      >
        {children}
      </div>
    </ModalBackdrop>
  )
}

interface DialogHeaderProps {
  closeLabel: string
  onClose: () => void
  children: ReactNode
}

export function DialogHeader({ closeLabel, onClose, children }: DialogHeaderProps) {
  return (
    <div className={styles.dialogHeader}>
      <div className={styles.dialogTitle}>{children}</div>
      <button type="button" className={ICON_BUTTON_CLASS} aria-label={closeLabel} onClick={onClose}>
        <X aria-hidden />
      </button>
    </div>
  )
}
