import { ChevronRight } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { classNames } from '../class-names.ts'
import type { ContextMenuItem, IconOption, MenuAction, Submenu } from './context-menu-store.ts'
import styles from './context-menu.module.css'
import { ShortcutKeycaps } from './shortcut-keycaps.tsx'
import { SubmenuHoverBridge, SubmenuPanel } from './submenu-panel.tsx'

/** How long the pointer may leave an open submenu, to cut a corner on the way to its panel. */
export const SUBMENU_CLOSE_DELAY_MS = 250

interface ListProps {
  items: readonly ContextMenuItem[]
  /** Closes the whole menu. */
  hide: () => void
}

export const holdsSubmenu = (items: readonly ContextMenuItem[]) => items.some(({ type }) => type === 'submenu')

/** The rows of a menu, with at most one submenu open. */
export function ContextMenuItemList({ items, hide }: ListProps) {
  const submenu = useOpenSubmenu(items)
  const choose = (action: () => void) => {
    hide()
    action()
  }
  return items.map((item, index) => {
    switch (item.type) {
      case 'header':
        return (
          <div key={index} role="presentation" className={styles.header}>
            {item.label}
          </div>
        )
      case 'separator':
        return <div key={index} role="separator" className={styles.separator} />
      case 'iconRow':
        return <IconRow key={index} label={item.ariaLabel} options={item.options} choose={choose} />
      case 'submenu':
        return <SubmenuItem key={index} item={item} hide={hide} {...submenu.rowProps(index)} />
      default:
        return <ActionRow key={index} item={item} choose={choose} onEnter={submenu.closeLater} />
    }
  })
}

function useOpenSubmenu(items: readonly ContextMenuItem[]) {
  // Belongs to one list of items: a new one starts without an open submenu.
  const [opened, setOpened] = useState<{ items: typeof items; index: number } | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [items])

  const openIndex = opened?.items === items ? opened.index : null
  const close = (index: number) => setOpened((now) => (now?.index === index ? null : now))
  function closeLater() {
    if (openIndex === null) return
    clearTimeout(timer.current)
    timer.current = setTimeout(() => close(openIndex), SUBMENU_CLOSE_DELAY_MS)
  }
  return {
    closeLater,
    rowProps: (index: number) => ({
      isOpen: openIndex === index,
      open: () => {
        clearTimeout(timer.current)
        setOpened({ items, index })
      },
      close: () => close(index),
      stay: () => clearTimeout(timer.current),
      closeLater,
    }),
  }
}

interface SubmenuItemProps {
  item: Submenu
  hide: () => void
  isOpen: boolean
  open: () => void
  close: () => void
  stay: () => void
  closeLater: () => void
}

function SubmenuItem({ item, hide, isOpen, open, close, stay, closeLater }: SubmenuItemProps) {
  const areaRef = useRef<HTMLDivElement>(null)
  const rowOf = (area: HTMLElement) => area.querySelector<HTMLElement>('button')!

  function openWithFocus() {
    flushSync(open)
    areaRef.current!.querySelector<HTMLElement>(':scope [role="menu"] button')?.focus()
  }
  // The pointer has opened it on its way to the click, which must not close it again.
  function handleClick({ detail }: MouseEvent) {
    if (item.disabled) return
    if (detail === 0) openWithFocus()
    else open()
  }
  function handleKey(event: KeyboardEvent) {
    const area = areaRef.current!
    if (event.key === 'ArrowRight' && event.target === rowOf(area) && !item.disabled) {
      event.preventDefault()
      event.stopPropagation()
      openWithFocus()
    } else if (event.key === 'ArrowLeft' && isOpen) {
      event.preventDefault()
      event.stopPropagation()
      rowOf(area).focus()
      close()
    }
  }

  return (
    <div
      ref={areaRef}
      className={styles.area}
      onPointerEnter={() => (item.disabled ? stay() : open())}
      onPointerLeave={closeLater}
      onKeyDown={handleKey}
    >
      <button
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-disabled={item.disabled || undefined}
        data-app-tooltip={item.tooltip}
        className={classNames(styles.row, isOpen && styles.openRow)}
        onClick={handleClick}
      >
        <MenuItemIcon icon={item.icon} />
        <span className={styles.label}>{item.label}</span>
        <ChevronRight className={styles.arrow} aria-hidden />
      </button>
      {isOpen && (
        <>
          <SubmenuHoverBridge />
          <SubmenuPanel label={item.label} scrollable={!holdsSubmenu(item.items)}>
            <ContextMenuItemList items={item.items} hide={hide} />
          </SubmenuPanel>
        </>
      )}
    </div>
  )
}

interface ActionRowProps {
  item: MenuAction
  choose: (action: () => void) => void
  onEnter: () => void
}

function ActionRow({ item, choose, onEnter }: ActionRowProps) {
  return (
    <button
      type="button"
      role="menuitem"
      aria-disabled={item.disabled || undefined}
      data-app-tooltip={item.tooltip}
      className={classNames(styles.row, item.danger && styles.danger)}
      onPointerEnter={onEnter}
      onClick={() => !item.disabled && choose(item.onSelect)}
    >
      <MenuItemIcon icon={item.icon} />
      <span className={styles.label}>{item.label}</span>
      {item.shortcut && <ShortcutKeycaps label={item.shortcut} />}
    </button>
  )
}

interface IconRowProps {
  label: string | undefined
  options: readonly IconOption[]
  choose: (action: () => void) => void
}

function IconRow({ label, options, choose }: IconRowProps) {
  return (
    <div role="group" aria-label={label} className={styles.iconRow}>
      {options.map((option) => (
        <button
          key={option.label}
          type="button"
          title={option.label}
          aria-label={option.label}
          role="menuitemradio"
          aria-checked={option.active ?? false}
          className={styles.iconOption}
          onClick={() => choose(option.onSelect)}
        >
          {option.icon}
        </button>
      ))}
    </div>
  )
}

/** Keeps the labels of a menu aligned. */
function MenuItemIcon({ icon }: { icon?: ReactNode }) {
  return icon ? (
    <span className={styles.icon} aria-hidden>
      {icon}
    </span>
  ) : null
}
