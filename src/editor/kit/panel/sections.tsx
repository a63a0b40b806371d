import { ChevronDown, ChevronRight } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { LABEL_COLOR_BY_NAME } from '../../state/label-colors.ts'
import { classNames } from '../class-names.ts'
import { keepPointerEvents } from '../popup-owner.ts'
import styles from './sections.module.css'

export const SECTION_TAG_RED = LABEL_COLOR_BY_NAME.Red

interface ToggleProps {
  open: boolean
  onToggle: () => void
  title: string
}

const toggleName = ({ open, title }: ToggleProps) => `${open ? 'Collapse' : 'Expand'} ${title}`

function Chevron({ open }: { open: boolean }) {
  return open ? (
    <ChevronDown className={styles.chevron} aria-hidden />
  ) : (
    <ChevronRight className={styles.chevron} aria-hidden />
  )
}

export interface CollapsibleSectionProps extends ToggleProps {
  /** A class for the colour tag. */
  color?: string
  /** Fills the tag with this colour instead. */
  colorStyle?: string
  headerExtra?: ReactNode
  children?: ReactNode
  dimmed?: boolean
  onContextMenu?: (event: MouseEvent) => void
  /** Makes the header selectable; a separate button, or a double click, then opens and closes. */
  onSelect?: (event: MouseEvent) => void
  selected?: boolean
  /** Marks section and header, so that others find those of an effect. */
  fxId?: string
  className?: string
  bodyClassName?: string
}

/** A titled part of a panel. What it holds exists only while it is open. */
export function CollapsibleSection(props: CollapsibleSectionProps) {
  const { title, open, onToggle, onSelect, color, fxId } = props
  const colorStyle = props.colorStyle ?? (color === SECTION_TAG_RED ? color : undefined)
  const toggle = { type: 'button', 'aria-expanded': open, 'aria-label': toggleName(props) } as const
  const name = (
    <>
      <span className={classNames(styles.tag, !colorStyle && color)} style={{ background: colorStyle }} />
      <span className={styles.title}>{title}</span>
    </>
  )
  return (
    <section className={props.className} data-fx-pinned={fxId}>
      <header
        className={classNames(styles.header, props.selected && styles.selected, props.dimmed && styles.dimmed)}
        data-fx-header={fxId}
        onContextMenu={props.onContextMenu}
        onClick={onSelect}
        onDoubleClick={onSelect && onToggle}
      >
        {onSelect ? (
          <>
            <button {...toggle} {...keepPointerEvents} className={styles.toggle} onClick={alone(onToggle)}>
              <Chevron open={open} />
            </button>
            {name}
          </>
        ) : (
          <button {...toggle} className={styles.wideToggle} onClick={onToggle}>
            <Chevron open={open} />
            {name}
          </button>
        )}
        {props.headerExtra}
      </header>
      {open && <div className={classNames(styles.body, props.bodyClassName)}>{props.children}</div>}
    </section>
  )
}

function alone(action: () => void) {
  return (event: MouseEvent) => {
    event.stopPropagation()
    action()
  }
}

/** A smaller heading inside a section or tool window. */
export function CollapsibleGroup({ children, ...props }: ToggleProps & { children?: ReactNode }) {
  return (
    <div>
      <button
        type="button"
        className={styles.groupHeading}
        aria-expanded={props.open}
        aria-label={toggleName(props)}
        onClick={props.onToggle}
      >
        <Chevron open={props.open} />
        {props.title}
      </button>
      {props.open && children}
    </div>
  )
}

interface SectionRowProps {
  label: ReactNode
  /** Explains the label; stays reachable while the row is disabled. */
  title?: string
  children?: ReactNode
  disabled?: boolean
}

export function SectionRow({ label, title, children, disabled = false }: SectionRowProps) {
  return (
    <div className={styles.row} data-disabled={disabled || undefined} aria-disabled={disabled || undefined}>
      <span className={styles.rowLabel} title={title}>
        {label}
      </span>
      <span className={styles.rowControls} inert={disabled}>
        {children}
      </span>
    </div>
  )
}

export function SectionNote({ children }: { children: ReactNode }) {
  return <p className={styles.note}>{children}</p>
}
