import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState, type ComponentProps, type ReactNode } from 'react'
import styles from './effects-browser.module.css'

/** From one level of the list to the next, in pixels. */
const INDENT = 20
const indentOf = (level: number) => ({ paddingLeft: 4 + INDENT * level })

interface BrowserGroupProps {
  title: ReactNode
  level?: number
  /** During a search. */
  forceOpen: boolean
  children: ReactNode
}

/** A heading that opens and closes what is under it; closed at first. */
export function BrowserGroup({ title, level = 0, forceOpen, children }: BrowserGroupProps) {
  const [wasOpened, setWasOpened] = useState(false)
  const isOpen = forceOpen || wasOpened
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <div>
      <button
        type="button"
        className={styles.group}
        style={indentOf(level)}
        aria-expanded={isOpen}
        onClick={() => setWasOpened(!wasOpened)}
      >
        <Chevron aria-hidden />
        {title}
      </button>
      {isOpen && children}
    </div>
  )
}

interface BrowserRowProps extends ComponentProps<'button'> {
  level?: number
  onApply: () => void
}

/** Something that a double click or Enter applies to the selected layers. */
export function BrowserRow({ level = 1, onApply, ...button }: BrowserRowProps) {
  return (
    <button
      type="button"
      className={styles.effect}
      style={indentOf(level)}
      onDoubleClick={onApply}
      onKeyDown={(event) => {
        if (event.key !== 'Enter') return
        event.preventDefault()
        onApply()
      }}
      {...button}
    />
  )
}
