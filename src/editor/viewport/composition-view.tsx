import { useCallback, useRef, useState } from 'react'
import type { Composition } from '../../document/records/document-types.ts'
import { PreviewRendererStore } from '../../preview/host/preview-renderer-store.ts'
import { useStore } from '../kit/use-store.ts'
import styles from './composition-view.module.css'
import { useRenderEngine } from './use-render-engine.ts'

/** Shows and plays the active composition, as large as the panel allows. */
export function CompositionView({ composition }: { composition: Composition }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useChosenRenderer(canvasRef)
  const { width, height, name } = composition
  return (
    <div className={styles.view}>
      <div
        className={styles.surface}
        style={{ aspectRatio: `${width} / ${height}`, maxWidth: `calc(100cqh * ${width / height})` }}
      >
        <canvas ref={canvasRef} className={styles.canvas} aria-label={name} />
      </div>
    </div>
  )
}

/** The worker, unless the user chose this thread or it failed since that choice. */
function useChosenRenderer(canvasRef: React.RefObject<HTMLCanvasElement | null>) {
  const thread = useStore(PreviewRendererStore, (state) => state.thread)
  const revision = useStore(PreviewRendererStore, (state) => state.revision)
  const [failedRevision, setFailedRevision] = useState<number | null>(null)
  const hasFailed = failedRevision === revision
  const onFallback = useCallback(() => setFailedRevision(PreviewRendererStore.get().revision), [])
  const reason = hasFailed ? 'Worker failed to start or stopped responding' : null
  return useRenderEngine(canvasRef, thread === 'worker' && !hasFailed, onFallback, reason)
}
