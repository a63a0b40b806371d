import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../render/compositor/gpu/gpu-context.ts'
import { getFrameCache } from '../cache/frame-cache-access.ts'
import { learnFrameCacheCap } from '../memory-budgets.ts'
import { GPU_OOM_EVENT, GPU_RESTORED_EVENT } from './gpu-events.ts'
import { MainThreadRenderLoop } from './main-thread-loop.ts'
import type { PreviewEditor } from './preview-editor.ts'
import type { RendererStatus } from './preview-renderer-store.ts'

export interface MainThreadHostOptions {
  editor: PreviewEditor
  canvas: HTMLCanvasElement
  report: (status: RendererStatus) => void
  /** The lost GPU can be used again: the host is to be ended and started anew. */
  onRecovered: () => void
}

export interface MainThreadHost {
  engine: RenderEngine | null
  destroy(): void
}

/** Draws the preview on the editor's own thread, for machines where the worker fails and users who prefer it. */
export function startMainThreadHost({ editor, canvas, report, onRecovered }: MainThreadHostOptions): MainThreadHost {
  const none = { engine: null, destroy: () => {} }
  try {
    const gl = createGpuContext(canvas)
    if (!gl) {
      report('unsupported')
      return none
    }
    const recovery = followGpu({ editor, canvas, gl, onRecovered })
    const engine = new RenderEngine(gl)
    const loop = new MainThreadRenderLoop({ editor, gl, canvas, engine, onGpuLost: recovery.onLost })
    report('ready')
    return {
      engine,
      destroy() {
        recovery.end()
        loop.destroy()
        engine.destroy()
      },
    }
  } catch (error) {
    console.error('[engine] setting up the GPU context failed:', error)
    report('error')
    return none
  }
}

interface FollowedGpu {
  editor: PreviewEditor
  canvas: HTMLCanvasElement
  gl: WebGL2RenderingContext
  onRecovered: () => void
}

/** Asks the user once what to do about a lost GPU, and tells when it can be used again. */
function followGpu({ editor, canvas, gl, onRecovered }: FollowedGpu) {
  const ending = new AbortController()
  const { signal } = ending
  let isLost = false
  let isRecovering = false
  const onLost = async () => {
    if (isLost || signal.aborted) return
    isLost = true
    learnFrameCacheCap(getFrameCache()?.gpuUsedBytes ?? 0)
    window.dispatchEvent(new Event(GPU_OOM_EVENT))
    const isRestarting = await editor.recoverGpu().catch(() => false)
    if (isRestarting || signal.aborted) return
    isRecovering = true
    if (!gl.isContextLost()) onRecovered()
  }
  canvas.addEventListener(
    'webglcontextlost',
    (event) => {
      event.preventDefault()
      void onLost()
    },
    { signal },
  )
  const onRestored = () => {
    window.dispatchEvent(new Event(GPU_RESTORED_EVENT))
    if (isRecovering) onRecovered()
  }
  canvas.addEventListener('webglcontextrestored', onRestored, { signal })
  return { onLost: () => void onLost(), end: () => ending.abort() }
}
