import { useEffect, useRef, useState, type RefObject } from 'react'
import { installPageMedia } from '../../preview/client/page-media.ts'
import { PreviewRendererStore, setAdaptiveResolution } from '../../preview/client/preview-renderer-store.ts'
import type { RendererStatus } from '../../preview/client/preview-renderer-store.ts'
import { PreviewClient } from '../../preview/client/preview-client.ts'
import { claimCanvas } from '../../preview/client/preview-surface.ts'
import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { previewEditor } from './preview-editor.ts'

/**
 * Shows the active composition on the canvas and plays it, in the preview worker or on this thread. `onFallback` is
 * called when the worker can't go on; `rendererRef` holds the engine of this thread, if it has one. The canvas fills a
 * positioned element, in which others may be laid over it.
 */
export function useRenderEngine(
  canvasRef: RefObject<HTMLCanvasElement | null>,
  useWorker: boolean,
  onFallback: () => void,
  fallbackReason: string | null,
): { status: RendererStatus; rendererRef: RefObject<RenderEngine | null> } {
  const [status, setStatus] = useState<RendererStatus>('initializing')
  const rendererRef = useRef<RenderEngine | null>(null)
  useEffect(() => {
    const report = (newStatus: RendererStatus) => {
      setStatus(newStatus)
      PreviewRendererStore.set({ status: newStatus })
    }
    const thread = useWorker ? 'worker' : 'main'
    PreviewRendererStore.set({ actualThread: thread, fallbackReason })
    report('initializing')
    setAdaptiveResolution(1, 1)
    if (!canvasRef.current) return
    installPageMedia(() => previewEditor.getState().project)
    const [canvas, release] = claimCanvas(canvasRef.current, thread)
    const client = new PreviewClient({
      editor: previewEditor,
      thread,
      canvas,
      onReady() {
        rendererRef.current = client.engine
        report('ready')
      },
      onGiveUp(reason) {
        if (useWorker) onFallback()
        else report(reason === 'unsupported' ? 'unsupported' : 'error')
      },
    })
    return () => {
      rendererRef.current = null
      client.destroy()
      release()
    }
  }, [canvasRef, useWorker, onFallback, fallbackReason])
  return { status, rendererRef }
}
