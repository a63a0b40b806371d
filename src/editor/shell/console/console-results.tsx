import { CornerDownLeft } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { shortcutLabel } from '../../commands/shortcuts.ts'
import { classNames } from '../../kit/class-names.ts'
import { ShortcutKeycaps } from '../../kit/context-menu/shortcut-keycaps.tsx'
import type { FxConsoleItem } from './console-items.ts'
import styles from './fx-console.module.css'

interface ConsoleResultsProps {
  /** The rows have it as their id, followed by their index. */
  id: string
  results: readonly FxConsoleItem[]
  highlighted: number
  onHighlight: (index: number) => void
  onApply: (item: FxConsoleItem) => void
}

export function ConsoleResults({ id, results, highlighted, onHighlight, onApply }: ConsoleResultsProps) {
  const listRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    listRef.current?.children[highlighted]?.scrollIntoView({ block: 'nearest' })
  }, [highlighted])
  const current = results[highlighted]
  if (!current) return <p className={styles.empty}>No matches.</p>
  return (
    <>
      <div
        ref={listRef}
        id={id}
        role="listbox"
        aria-label="Results"
        className={classNames(styles.list, 'editor-scroll')}
      >
        {results.map((item, index) => (
          <div
            key={item.id}
            id={`${id}${index}`}
            role="option"
            aria-selected={index === highlighted}
            aria-disabled={!item.enabled}
            className={styles.row}
            onMouseMove={() => item.enabled && onHighlight(index)}
            onClick={() => onApply(item)}
          >
            <item.icon aria-hidden />
            <span className={styles.name}>{item.name}</span>
            {item.checked !== undefined && <span className={styles.detail}>{item.checked ? 'On' : 'Off'}</span>}
            {item.shortcut && <ShortcutKeycaps label={shortcutLabel(item.shortcut)} />}
            <span className={styles.detail}>{item.category}</span>
          </div>
        ))}
      </div>
      <div className={styles.footer}>
        <span className={classNames(styles.name, !current.enabled && styles.warning)} aria-live="polite">
          {current.note}
        </span>
        <kbd aria-hidden>↑↓</kbd>
        <kbd aria-hidden>
          <CornerDownLeft />
        </kbd>
      </div>
    </>
  )
}
