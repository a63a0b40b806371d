import { useEffect, useEffectEvent, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { isComposingKey } from '../../kit/key-events.ts'
import { useFocusReturn } from '../../kit/focus-return.ts'
import { closeTitleBarPopup } from '../../services/title-bar-popup-store.ts'
import styles from './title-bar.module.css'

interface PopupProps {
  label: string
  role: 'menu' | 'group'
  id?: string
  className?: string
  children: ReactNode
}

/** Hangs under the control that it is rendered beside. A press anywhere else only closes it. */
export function TitleBarPopupPanel({ label, role, id, className, children }: PopupProps) {
  const panelRef = useRef<HTMLDivElement>(null)
  useFocusReturn(panelRef)
  useEffect(() => panelRef.current!.focus({ preventScroll: true }), [])
  useEscape(panelRef)
  return (
    <>
      <div className={styles.popupBackdrop} aria-hidden onClick={closeTitleBarPopup} />
      <div
        ref={panelRef}
        id={id}
        role={role}
        aria-label={label}
        tabIndex={-1}
        className={classNames(styles.popup, className)}
        data-takes-escape=""
        data-takes-keys=""
        onKeyDown={role === 'menu' ? moveFocusInMenu : undefined}
      >
        {children}
      </div>
    </>
  )
}

/** Escape closes the popup wherever the focus is, unless something inside it has taken the key. */
function useEscape(panelRef: React.RefObject<HTMLElement | null>) {
  const close = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposingKey(event)) return
    event.preventDefault()
    event.stopPropagation()
    closeTitleBarPopup()
  })
  useEffect(() => {
    const listen = (event: globalThis.KeyboardEvent) => close(event)
    const { ownerDocument } = panelRef.current!
    ownerDocument.addEventListener('keydown', listen)
    return () => ownerDocument.removeEventListener('keydown', listen)
  }, [panelRef])
}

const ENTRIES = 'button[role^="menuitem"]:not(:disabled)'

/** Arrow keys, Home and End within the menu that holds the focus; its submenus are menus of their own. */
function moveFocusInMenu(event: KeyboardEvent<HTMLElement>) {
  if (isComposingKey(event.nativeEvent)) return
  const { key } = event
  if (!['ArrowDown', 'ArrowUp', 'Home', 'End'].includes(key)) return
  event.preventDefault()
  event.stopPropagation()
  const menu = document.activeElement?.closest('[role="menu"]') ?? event.currentTarget
  const entries = [...menu.querySelectorAll<HTMLElement>(ENTRIES)].filter(
    (entry) => entry.closest('[role="menu"]') === menu,
  )
  const current = entries.findIndex((entry) => entry === document.activeElement)
  const next = { Home: 0, End: -1, ArrowDown: current + 1, ArrowUp: current === -1 ? -1 : current - 1 }[key]!
  entries.at(next === entries.length ? 0 : next)?.focus()
}
