import { type LucideIcon, X } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import { createPortal } from 'react-dom'
import { ICON_BUTTON_CLASS } from '../button-classes.ts'
import { useModalWindow } from '../use-modal-window.ts'
import { useModalFocus } from '../windows/focus-trap.ts'
import styles from './tool-window.module.css'

interface ToolWindowProps {
  icon: LucideIcon
  title: string
  /** The name of what it works on. */
  subject: string
  /** Stands before the close button. */
  note?: ReactNode
  closeLabel: string
  onClose: () => void
  maxHeight: number
  /** Side by side. */
  children: ReactNode
}

/** A large modal window with a playback of its own. A press beside it does nothing: it would throw work away. */
export function ToolWindow(props: ToolWindowProps) {
  const { icon: Icon, title, subject, note, closeLabel, onClose, maxHeight, children } = props
  const windowRef = useRef<HTMLDivElement>(null)
  useModalWindow(true, { ownsPlayback: true })
  useModalFocus(windowRef)
  return createPortal(
    <>
      <div className={styles.backdrop} aria-hidden onMouseDown={(event) => event.preventDefault()} />
      <div
        ref={windowRef}
        role="dialog"
        aria-modal
        aria-label={`${title}: ${subject}`}
        tabIndex={-1}
        className={styles.window}
        style={{ maxHeight }}
      >
        <div className={styles.header}>
          <Icon aria-hidden />
          <h2>{title}</h2>
          <span className={styles.subject}>{subject}</span>
          {note}
          <button type="button" className={ICON_BUTTON_CLASS} aria-label={closeLabel} onClick={onClose}>
            <X aria-hidden />
          </button>
        </div>
        <div className={styles.body}>{children}</div>
      </div>
    </>,
    document.body,
  )
}
