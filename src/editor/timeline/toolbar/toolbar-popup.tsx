import { useLayoutEffect, useRef, useState, type CSSProperties, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { usePopupClosing } from '../../kit/popup-closing.ts'
import { keepPointerEvents, setPopupOwner } from '../../kit/popup-owner.ts'
import styles from './toolbar.module.css'

interface ToolbarPopupProps {
  label: string
  /** The button above which the popup stands, or below it at the top of the window. */
  openerRef: RefObject<HTMLElement | null>
  /** Where its left edge goes. */
  placeLeft: (opener: DOMRect, windowWidth: number) => number
  gap: number
  className?: string
  onClose: () => void
  children: ReactNode
}

export function ToolbarPopup({ label, openerRef, placeLeft, gap, className, onClose, children }: ToolbarPopupProps) {
  const popupRef = useRef<HTMLDivElement>(null)
  usePopupClosing(popupRef, onClose, openerRef)
  useFocusReturn(popupRef)
  const [place, setPlace] = useState<CSSProperties>({})
  useLayoutEffect(() => {
    const opener = openerRef.current!
    const rect = opener.getBoundingClientRect()
    const popup = popupRef.current!
    const fitsAbove = rect.top - gap - popup.offsetHeight >= 0
    const height = fitsAbove ? { bottom: innerHeight - rect.top + gap } : { top: rect.bottom + gap }
    setPlace({ left: placeLeft(rect, innerWidth), ...height })
    setPopupOwner(popup, opener)
    // Opened by key, the popup takes the focus.
    if (opener.matches(':focus-visible')) popup.querySelector('button')?.focus()
  }, [openerRef, placeLeft, gap])
  return createPortal(
    <div
      {...keepPointerEvents}
      ref={popupRef}
      role="menu"
      aria-label={label}
      className={`${styles.popup} ${className}`}
      style={place}
      data-takes-escape=""
    >
      {children}
    </div>,
    document.body,
  )
}
