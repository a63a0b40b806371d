import { useEffect } from 'react'
import { useStore } from '../../kit/use-store.ts'
import { BootScreen, dropBootScreen } from '../../services/session/boot-screen.ts'
import styles from './dialogs.module.css'

const FAILSAFE_MS = 30_000

/** Covers the editor while it starts, and while a project is opened. */
export function BootOverlay() {
  const { active, label, progress } = useStore(BootScreen)
  useEffect(dropWhenStuck, [])
  if (!active) return null
  return (
    <div className={styles.boot} role="status">
      <img src="/quorvel-mark.svg" alt="" />
      <div className={progress === null ? `${styles.bar} ${styles.busy}` : styles.bar}>
        <div style={progress === null ? undefined : { width: `${100 * progress}%` }} />
      </div>
      {label}
    </div>
  )
}

/** A start that never ends must not keep the user out. */
function dropWhenStuck(): () => void {
  if (!BootScreen.get().active) return () => {}
  const timer = setTimeout(() => {
    console.warn(
      `[boot] loading overlay failsafe: still active after ${FAILSAFE_MS}ms with no boot progress — force-dropping the overlay so the app is usable. Startup did not complete; fonts or the session-restore flag may be missing.`,
    )
    dropBootScreen()
  }, FAILSAFE_MS)
  const stopListening = BootScreen.subscribe(({ active }) => !active && clearTimeout(timer))
  return () => {
    clearTimeout(timer)
    stopListening()
  }
}
