import { useEffect, useRef, useState, type RefObject } from 'react'
import { MainThreadRenderLoop } from '../../preview/host/main-thread-loop.ts'
import { PreviewRendererStore, setAdaptiveResolution } from '../../preview/host/preview-renderer-store.ts'
import type { RendererStatus } from '../../preview/host/preview-renderer-store.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../render/compositor/gpu/gpu-context.ts'
import { previewEditor } from './preview-editor.ts'

/**
 * Shows the active composition on the canvas and plays it, in the preview worker or on this thread. `onFallback` is
 * called when the worker can't go on; `rendererRef` holds the engine of this thread, if it has one.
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
    PreviewRendererStore.set({ actualThread: useWorker ? 'worker' : 'main', fallbackReason })
    report('initializing')
    setAdaptiveResolution(1, 1)
    return startMainThread(canvasRef.current, rendererRef, report)
  }, [canvasRef, useWorker, onFallback, fallbackReason])
  return { status, rendererRef }
}

function startMainThread(
  canvas: HTMLCanvasElement | null,
  rendererRef: RefObject<RenderEngine | null>,
  report: (status: RendererStatus) => void,
): (() => void) | undefined {
  const gl = canvas && createGpuContext(canvas)
  if (!gl) {
    report('unsupported')
    return
  }
  try {
    const engine = new RenderEngine(gl)
    const loop = new MainThreadRenderLoop({ editor: previewEditor, gl, engine })
    rendererRef.current = engine
    report('ready')
    return () => {
      rendererRef.current = null
      loop.destroy()
      engine.destroy()
    }
  } catch (error) {
    console.error('[engine] setting up the GPU context failed:', error)
    report('error')
  }
}
