import { useLayoutEffect, useRef, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { usePlaceBeside } from '../../kit/place-beside.ts'
import { usePopupClosing } from '../../kit/popup-closing.ts'
import { keepPointerEvents, setPopupOwner } from '../../kit/popup-owner.ts'
import styles from './toolbar.module.css'

interface ToolbarPopupProps {
  label: string
  /** The button above which the popup stands, or below it at the top of the window. */
  openerRef: RefObject<HTMLElement | null>
  /** Which of its edges is in line with the button. */
  align?: 'start' | 'end'
  className?: string
  onClose: () => void
  children: ReactNode
}

export function ToolbarPopup({ label, openerRef, align, className, onClose, children }: ToolbarPopupProps) {
  const popupRef = useRef<HTMLDivElement>(null)
  usePopupClosing(popupRef, onClose, openerRef)
  useFocusReturn(popupRef)
  usePlaceBeside(popupRef, () => openerRef.current!.getBoundingClientRect(), ['above', 'below'], { align })
  useLayoutEffect(() => {
    const opener = openerRef.current!
    const popup = popupRef.current!
    setPopupOwner(popup, opener)
    // Opened by key, the popup takes the focus.
    if (opener.matches(':focus-visible')) popup.querySelector('button')?.focus()
  }, [openerRef])
  return createPortal(
    <div
      {...keepPointerEvents}
      ref={popupRef}
      role="menu"
      aria-label={label}
      className={`${styles.popup} ${className}`}
    >
      {children}
    </div>,
    document.body,
  )
}
