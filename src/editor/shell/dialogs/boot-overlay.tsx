import { useEffect } from 'react'
import { createPortal } from 'react-dom'
import { useBootScreen, dropBootScreen } from '../../services/session/boot-screen.ts'
import { SplashScreen } from '../splash/splash-screen.tsx'

const FAILSAFE_MS = 30_000

/** Covers the editor while it starts, and while a project is opened. */
export function BootOverlay() {
  const { active, label, progress } = useBootScreen()
  useEffect(() => (active ? dropWhenStuck() : undefined), [active])
  if (!active) return null
  // Beside the root, where dialogs are: within it no level reaches above them.
  return createPortal(<SplashScreen label={label} progress={progress} />, document.body)
}

/** A start that never ends must not keep the user out, nor a project whose media never answer. */
function dropWhenStuck(): () => void {
  const timer = setTimeout(() => {
    console.warn(
      `[boot] loading overlay failsafe: still active after ${FAILSAFE_MS}ms with no boot progress — force-dropping the overlay so the app is usable. Startup did not complete; fonts or the session-restore flag may be missing.`,
    )
    dropBootScreen()
  }, FAILSAFE_MS)
  return () => clearTimeout(timer)
}
