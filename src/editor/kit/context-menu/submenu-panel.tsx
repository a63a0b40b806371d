import { useRef, type ReactNode } from 'react'
import { classNames } from '../class-names.ts'
import { usePlaceBeside } from '../place-beside.ts'
import styles from './context-menu.module.css'

/** Between the row and its panel. */
const GAP = 5

interface SubmenuPanelProps {
  label: string
  children: ReactNode
  /** Scrolls beyond 240 pixels; other panels only when they are taller than the window. */
  scrollable?: boolean
}

/** A menu beside the row that contains it. */
export function SubmenuPanel({ label, children, scrollable = true }: SubmenuPanelProps) {
  const panelRef = useRef<HTMLDivElement>(null)
  const rowOf = () => panelRef.current!.parentElement!.getBoundingClientRect()
  usePlaceBeside(panelRef, rowOf, ['right', 'left'], { gap: GAP, shift: -GAP })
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

/** Invisible strips beside an open row, over which the pointer reaches the panel without leaving the row's area. */
export function SubmenuHoverBridge() {
  return (
    <>
      <span className={classNames(styles.bridge, styles.bridgeRight)} aria-hidden />
      <span className={classNames(styles.bridge, styles.bridgeLeft)} aria-hidden />
    </>
  )
}
