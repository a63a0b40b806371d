import { lazy, Suspense } from 'react'
import styles from './editor-page.module.css'
import { StartErrorBoundary } from './start-error-boundary.tsx'

const Editor = lazy(async () => ({ default: (await import('./editor-root.tsx')).Editor }))

export function EditorPage() {
  return (
    <StartErrorBoundary>
      <Suspense
        fallback={
          <div className={styles.message} role="status">
            Loading Application
          </div>
        }
      >
        <Editor />
      </Suspense>
    </StartErrorBoundary>
  )
}
