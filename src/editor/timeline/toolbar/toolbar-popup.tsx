import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { usePopupClosing } from '../../kit/popup-closing.ts'
import { keepPointerEvents, setPopupOwner } from '../../kit/popup-owner.ts'
import styles from './toolbar.module.css'

interface ToolbarPopupProps {
  label: string
  /** The button above which the popup stands. */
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
  const [place, setPlace] = useState({ left: 0, bottom: 0 })
  useLayoutEffect(() => {
    const opener = openerRef.current!
    const rect = opener.getBoundingClientRect()
    setPlace({ left: placeLeft(rect, innerWidth), bottom: innerHeight - rect.top + gap })
    setPopupOwner(popupRef.current!, opener)
    // Opened by key, the popup takes the focus.
    if (opener.matches(':focus-visible')) popupRef.current!.querySelector('button')?.focus()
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
