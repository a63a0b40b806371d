import { useEffect, useLayoutEffect, useRef, type ReactNode } from 'react'
import { classNames } from '../class-names.ts'
import styles from './context-menu.module.css'

/** Between the row and its panel. */
const GAP = 5
/** Between the panel and the window's edges. */
export const MENU_MARGIN = 8

type Box = Pick<DOMRect, 'left' | 'right' | 'top'>
type Size = { width: number; height: number }

/** To the right of the row, or to the left when there is room only there; moved up as far as needed. */
export function placeSubmenu(row: Box, panel: Size, view: Size): { left: number; top: number } {
  const leftSide = row.left - GAP - panel.width
  const passesRight = row.right + GAP + panel.width > view.width - MENU_MARGIN
  const top = row.top - GAP
  const overhang = Math.max(0, top + panel.height - (view.height - MENU_MARGIN))
  return {
    left: passesRight && leftSide - MENU_MARGIN > 0 ? leftSide : row.right + GAP,
    top: top - Math.min(overhang, Math.max(0, top - MENU_MARGIN)),
  }
}

interface SubmenuPanelProps {
  label: string
  children: ReactNode
  /** Scrolls beyond 240 pixels; other panels only when they are taller than the window. */
  scrollable?: boolean
}

/** A menu beside the row that contains it. */
export function SubmenuPanel({ label, children, scrollable = true }: SubmenuPanelProps) {
  const panelRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => place(panelRef.current!), [])
  useEffect(() => {
    const panel = panelRef.current!
    const followRow = ({ target }: Event) => {
      if (target instanceof Node && target.contains(panel) && target !== panel) place(panel)
    }
    window.addEventListener('scroll', followRow, true)
    return () => window.removeEventListener('scroll', followRow, true)
  }, [])
  return (
    <div
      ref={panelRef}
      role="menu"
      aria-label={label}
      className={classNames(styles.panel, styles.submenu, scrollable && styles.scrollable)}
    >
      {children}
    </div>
  )
}

function place(panel: HTMLElement) {
  const row = panel.parentElement!.getBoundingClientRect()
  const size = { width: panel.offsetWidth, height: panel.offsetHeight }
  const { left, top } = placeSubmenu(row, size, { width: innerWidth, height: innerHeight })
  panel.style.left = `${left}px`
  panel.style.top = `${top}px`
}

/** Invisible strips beside an open row, over which the pointer reaches the panel without leaving the row's area. */
export function SubmenuHoverBridge() {
  return (
    <>
      <span className={classNames(styles.bridge, styles.bridgeRight)} aria-hidden />
      <span className={classNames(styles.bridge, styles.bridgeLeft)} aria-hidden />
    </>
  )
}
