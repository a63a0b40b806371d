import { X } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { ICON_BUTTON_CLASS } from '../button-classes.ts'
import { useFocusAfterKey, useFocusReturn } from '../focus-return.ts'
import { containsWithPopups } from '../popup-owner.ts'
import { useWindowKeys } from './window-keys.ts'
import { useWindowPosition } from './window-position.ts'
import styles from './windows.module.css'

export interface FloatingWindowProps {
  title: string
  /** Asks the owner to remove the window. */
  onClose: () => void
  /** What Enter does; it closes the window when this is unset. */
  onConfirm?: () => void
  /** Whether the window takes Escape and Enter. */
  keyboard?: boolean
  children?: ReactNode
  /** The first place, in pixels from the top left corner of the editor. */
  initialX?: number
  initialY?: number
  width?: number
  /** Brings the window back to where the user left the last one with this key. */
  persistKey?: string
  dismissOnOutsideClick?: boolean
  /** The close button confirms. */
  closeConfirms?: boolean
  draggable?: boolean
  /** Keeps the window and what it holds, unseen. */
  isHidden?: boolean
  /** For `ModalWindow`. */
  modalRef?: RefObject<HTMLDivElement | null>
}

/** A small window above the panels. It never closes itself. */
export function FloatingWindow(props: FloatingWindowProps) {
  const ownRef = useRef<HTMLDivElement>(null)
  const { modalRef, title, onClose, onConfirm = onClose, keyboard = true, width = 260, draggable = true } = props
  const windowRef = modalRef ?? ownRef
  const first = { x: props.initialX ?? 96, y: props.initialY ?? 96 }
  const { style, dragHandlers } = useWindowPosition(first, width, props.persistKey)
  useWindowKeys(keyboard, { Escape: onClose, Enter: onConfirm })
  useFocusReturn(windowRef)
  useFocusAfterKey(windowRef)
  useOutsidePress(windowRef, props.dismissOnOutsideClick ?? false, onClose)
  return createPortal(
    <div
      ref={windowRef}
      role="dialog"
      aria-modal={modalRef && true}
      aria-label={title}
      tabIndex={-1}
      className={styles.window}
      style={props.isHidden ? { ...style, visibility: 'hidden' } : style}
      data-floating-window="true"
    >
      <div
        className={styles.header}
        data-window-header=""
        data-draggable={draggable || undefined}
        {...(draggable && dragHandlers)}
      >
        <span className={styles.title}>{title}</span>
        <button
          type="button"
          className={ICON_BUTTON_CLASS}
          aria-label="Close"
          onClick={() => (props.closeConfirms ? onConfirm() : onClose())}
        >
          <X aria-hidden />
        </button>
      </div>
      <div className={styles.body}>{props.children}</div>
    </div>,
    document.body,
  )
}

/** Menus and lists that were opened from the window count as part of it. */
function useOutsidePress(windowRef: RefObject<HTMLElement | null>, isEnabled: boolean, onPress: () => void) {
  const checkPress = useEffectEvent((event: PointerEvent) => {
    if (!containsWithPopups(windowRef.current!, event.target)) onPress()
  })
  useEffect(() => {
    if (!isEnabled) return
    const listener = (event: PointerEvent) => checkPress(event)
    // The press that opened the window is over by the next frame.
    const frame = requestAnimationFrame(() => window.addEventListener('pointerdown', listener, true))
    return () => {
      cancelAnimationFrame(frame)
      window.removeEventListener('pointerdown', listener, true)
    }
  }, [isEnabled])
}
