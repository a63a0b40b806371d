import { Component, type ReactNode } from 'react'
import styles from './editor-page.module.css'

interface Properties {
  children: ReactNode
  /** For tests, which can't be reloaded. */
  reload?: () => void
}
interface State {
  error: Error | null
}

const ATTEMPTS_KEY = 'quorvel:start-attempts'
const MOST_ATTEMPTS = 8
const CODE_IS_MISSING = /dynamically imported module|preload CSS/i

/** Until the page shows something, Escape makes the browser drop what it loads. Beginning again is all that's needed. */
function mayBeginAgain({ message }: Error): boolean {
  if (!CODE_IS_MISSING.test(message) || performance.getEntriesByName('quorvel:startup').length > 0) return false
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  const attempts = navigation?.type === 'reload' ? Number(sessionStorage.getItem(ATTEMPTS_KEY)) : 0
  sessionStorage.setItem(ATTEMPTS_KEY, String(attempts + 1))
  return attempts < MOST_ATTEMPTS
}

/** Catches what would leave the window empty: the editor's code can't be loaded, or it fails while drawing. */
export class StartErrorBoundary extends Component<Properties, State> {
  override state: State = { error: null }
  private readonly reload = this.props.reload ?? (() => location.reload())

  static getDerivedStateFromError(error: unknown): State {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  override componentDidCatch(error: Error) {
    if (mayBeginAgain(error)) {
      this.reload()
      return
    }
    // The window may still be hidden behind the splash.
    globalThis.quorvel?.bootDone()
    // Nobody is left to ask about unsaved work, so the page would neither close nor reload. The session keeps that work.
    globalThis.quorvel?.setDirty(false)
    globalThis.quorvel?.setRendering(false)
  }

  override render() {
    const { error } = this.state
    if (!error) return this.props.children
    return (
      <main className={styles.message} role="alert">
        <h1>Quorvel ran into a problem and had to stop</h1>
        <p>Reloading starts the editor again. File → Restore Last Session brings unsaved work back.</p>
        <pre className={styles.reason}>{error.message || error.name}</pre>
        <button type="button" className={styles.reload} onClick={this.reload}>
          Reload
        </button>
      </main>
    )
  }
}
