import { ArrowBigUp } from 'lucide-react'
import { isMacPlatform } from '../platform.ts'
import styles from './context-menu.module.css'

const KEYCAP_NAMES: ReadonlyMap<string, string> = new Map([
  ['Ctrl', 'Ctrl'],
  ['Alt', 'Alt'],
  ['Shift', 'Shift'],
  ['Meta', 'Meta'],
  ['⇧', 'Shift'],
  ['⌥', 'Alt'],
  ['⌃', 'Ctrl'],
])

/** "Ctrl+⇧+Z" as the names Ctrl, Shift and Z. */
export function splitShortcut(label: string): string[] {
  const caps: string[] = []
  let rest = label
  for (;;) {
    const [taken, token] = /^(Ctrl|Alt|Shift|Meta|[⇧⌥⌃])\+?/.exec(rest) ?? []
    if (!taken || !token) break
    caps.push(KEYCAP_NAMES.get(token)!)
    rest = rest.slice(taken.length)
  }
  return rest ? [...caps, rest] : caps
}

/** A shortcut as small keys; plain text on macOS, where that is the custom. */
export function ShortcutKeycaps({ label }: { label: string }) {
  if (label === '' || isMacPlatform()) return <span className={styles.shortcut}>{label}</span>
  const caps = splitShortcut(label)
  return (
    <span className={styles.shortcut}>
      <span className="visually-hidden">{caps.join(' + ')}</span>
      {caps.map((cap) => (
        <kbd key={cap} className={styles.keycap} aria-hidden>
          {cap === 'Shift' ? <ArrowBigUp fill="currentColor" /> : cap}
        </kbd>
      ))}
    </span>
  )
}
