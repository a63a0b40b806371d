import { ChevronRight } from 'lucide-react'
import { createContext, use, useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { classNames } from '../../kit/class-names.ts'
import { SUBMENU_CLOSE_DELAY_MS } from '../../kit/context-menu/context-menu-item-list.tsx'
import menuStyles from '../../kit/context-menu/context-menu.module.css'
import { SubmenuHoverBridge, SubmenuPanel } from '../../kit/context-menu/submenu-panel.tsx'
import { isComposingKey } from '../../kit/key-events.ts'
import { isTextEntryElement } from '../../state/text-entry.ts'
import styles from './title-bar.module.css'

interface OpenSubmenu {
  openId: string | null
  setOpenId: (change: (openId: string | null) => string | null) => void
}

const SubmenuContext = createContext<OpenSubmenu | null>(null)

/** At most one submenu within it is open. */
export function SubmenuProvider({ children }: { children: ReactNode }) {
  const [openId, setOpenId] = useState<string | null>(null)
  return <SubmenuContext value={{ openId, setOpenId }}>{children}</SubmenuContext>
}

function useSubmenu(id: string) {
  const context = use(SubmenuContext)
  if (!context) throw new Error('Submenus must be inside a SubmenuProvider')
  const { openId, setOpenId } = context
  return {
    isOpen: openId === id,
    open: () => setOpenId(() => id),
    close: () => setOpenId((present) => (present === id ? null : present)),
  }
}

const LeaveContext = createContext(() => {})

/** For an entry of a submenu: answers what closes that submenu and gives the focus back to the entry that opened it. */
export const useLeaveSubmenu = (): (() => void) => use(LeaveContext)

interface FileSubmenuProps {
  label: string
  icon: ReactNode
  className?: string
  /** Told when the submenu closes but the menu stays. */
  onClose?: () => void
  children: ReactNode
}

/** An entry that opens a menu beside it, under the pointer or by key. */
export function FileSubmenu({ label, icon, className, onClose, children }: FileSubmenuProps) {
  const areaRef = useRef<HTMLDivElement>(null)
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const submenu = useSubmenu(label)
  const { isOpen } = submenu
  useEffect(() => () => clearTimeout(closeTimer.current), [])

  const trigger = () => areaRef.current!.querySelector<HTMLElement>('button')!
  function open() {
    clearTimeout(closeTimer.current)
    submenu.open()
  }
  function close() {
    clearTimeout(closeTimer.current)
    submenu.close()
    onClose?.()
  }
  function leave() {
    // The menu may be gone when an entry has finished its work.
    if (!areaRef.current) return
    trigger().focus()
    close()
  }
  function openWithFocus() {
    flushSync(open)
    areaRef.current!.querySelector<HTMLElement>(':scope [role="menu"] button:not(:disabled)')?.focus()
  }
  function handleKey(event: KeyboardEvent) {
    if (event.defaultPrevented || isComposingKey(event.nativeEvent) || isTextEntryElement(event.target)) return
    const isOpening = event.key === 'ArrowRight' && event.target === trigger()
    const isClosing = isOpen && (event.key === 'Escape' || event.key === 'ArrowLeft')
    if (!isOpening && !isClosing) return
    event.preventDefault()
    event.stopPropagation()
    if (isOpening) return openWithFocus()
    leave()
  }

  return (
    <div
      ref={areaRef}
      className={menuStyles.area}
      onPointerEnter={open}
      onPointerLeave={() => {
        if (!areaRef.current!.contains(document.activeElement)) {
          closeTimer.current = setTimeout(close, SUBMENU_CLOSE_DELAY_MS)
        }
      }}
      onBlur={({ relatedTarget, currentTarget }) => {
        if (isOpen && !currentTarget.contains(relatedTarget)) close()
      }}
      onKeyDown={handleKey}
    >
      <button
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        className={classNames(menuStyles.row, styles.entry, isOpen && menuStyles.openRow)}
        onClick={({ detail }) => (detail === 0 ? openWithFocus() : open())}
      >
        <span className={menuStyles.icon} aria-hidden>
          {icon}
        </span>
        <span className={menuStyles.label}>{label}</span>
        <ChevronRight className={menuStyles.arrow} aria-hidden />
      </button>
      {isOpen && (
        <>
          <SubmenuHoverBridge />
          <SubmenuPanel label={label} scrollable={false}>
            <div className={className}>
              <LeaveContext value={leave}>{children}</LeaveContext>
            </div>
          </SubmenuPanel>
        </>
      )}
    </div>
  )
}
