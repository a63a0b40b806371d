import { Component, type ReactNode } from 'react'
import styles from './editor-page.module.css'

interface State {
  error: Error | null
}

/** Catches what would leave the window empty: the editor's code can't be loaded, or it fails while drawing. */
export class StartErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { error: null }

  static getDerivedStateFromError(error: unknown): State {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  override componentDidCatch() {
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
        <button type="button" className={styles.reload} onClick={() => location.reload()}>
          Reload
        </button>
      </main>
    )
  }
}
