import { useLayoutEffect, useRef, type KeyboardEvent as ReactKeyboardEvent } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from '../class-names.ts'
import { useFocusReturn } from '../focus-return.ts'
import { usePlaceBeside } from '../place-beside.ts'
import { usePopupClosing } from '../popup-closing.ts'
import { setPopupOwner } from '../popup-owner.ts'
import { useStore } from '../use-store.ts'
import { ContextMenuItemList, holdsSubmenu } from './context-menu-item-list.tsx'
import { ContextMenuStore } from './context-menu-store.ts'
import styles from './context-menu.module.css'

/** Draws the menu that `openContextMenu` asks for. Mounted once, by the editor's root. */
export function ContextMenu() {
  const isOpen = useStore(ContextMenuStore, (state) => state.open)
  return isOpen ? createPortal(<OpenMenu />, document.body) : null
}

function OpenMenu() {
  const { x, y, items, owner, isByKey } = useStore(ContextMenuStore)
  const menuRef = useRef<HTMLDivElement>(null)
  usePopupClosing(menuRef, ContextMenuStore.hide)
  useFocusReturn(menuRef)
  usePlaceBeside(menuRef, () => ({ left: x, top: y, bottom: y }), ['below'], { gap: 0 })
  useLayoutEffect(() => {
    const menu = menuRef.current!
    if (owner) setPopupOwner(menu, owner)
    if (isByKey) menu.querySelector('button')?.focus()
  }, [items, owner, isByKey])
  return (
    <div
      ref={menuRef}
      role="menu"
      aria-label="Context menu"
      className={classNames(styles.panel, styles.menu, !holdsSubmenu(items) && styles.scrollable)}
      onContextMenu={(event) => {
        event.preventDefault()
        event.stopPropagation()
      }}
      onKeyDown={moveMenuFocus}
    >
      <ContextMenuItemList items={items} hide={ContextMenuStore.hide} />
    </div>
  )
}

const LIST = '[role="menu"], [role="listbox"]'

/** Up and Down within the menu or list that holds the focus. While it holds none, the keys stay with the panel. */
export function moveMenuFocus(event: ReactKeyboardEvent) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  const current = document.activeElement
  const menu = current?.closest(LIST)
  if (!step || !menu) return
  event.preventDefault()
  event.stopPropagation()
  const rows = [...menu.querySelectorAll<HTMLElement>('button')].filter((row) => row.closest(LIST) === menu)
  rows[(rows.findIndex((row) => row === current) + step + rows.length) % rows.length]?.focus()
}
