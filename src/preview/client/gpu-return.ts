import { GPU_RESTORED_EVENT } from './gpu-events.ts'

const PROBE_INTERVAL_MS = 1000

function canMakeContext(): boolean {
  const gl = new OffscreenCanvas(1, 1).getContext('webgl2')
  if (!gl || gl.isContextLost()) return false
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  return true
}

/** After the GPU was lost: announces, once, that it takes work again. Answers what ends the watch. */
export function watchGpuReturn(): () => void {
  const timer = setInterval(() => {
    if (!canMakeContext()) return
    clearInterval(timer)
    window.dispatchEvent(new Event(GPU_RESTORED_EVENT))
  }, PROBE_INTERVAL_MS)
  return () => clearInterval(timer)
}
