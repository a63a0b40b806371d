import { GpuMemoryError } from './gpu-memory-error.ts'

/** What a context allocated and drew since its work was last known to be finished. */
interface GpuWorkCounters {
  bytes: number
  pixels: number
  deferred: number
  waiting: number
  /** One pixel whose read-back waits for all earlier work. */
  probe?: WebGLFramebuffer
}

const PENDING_BYTES = 32 * 1024 * 1024
const PENDING_PIXELS = 32 * 1024 * 1024
const DEFERRED_BYTES = 128 * 1024 * 1024
const POLL_MS = 4
/** Asks pressure listeners for everything that they can give back. */
export const ALL_BYTES = 2 ** 53 - 1

const counters = new WeakMap<WebGL2RenderingContext, GpuWorkCounters>()
const pressureListeners = new Map<unknown, (bytes: number) => void>()
const onePixel = new Uint8Array(4)

export function gpuWork(gl: WebGL2RenderingContext): GpuWorkCounters {
  let work = counters.get(gl)
  if (!work) counters.set(gl, (work = { bytes: 0, pixels: 0, deferred: 0, waiting: 0 }))
  return work
}

/** Counts bytes that are about to be allocated or uploaded, and first finishes earlier work when much is pending. */
export function countAllocation(gl: WebGL2RenderingContext, bytes: number): void {
  const work = gpuWork(gl)
  const limit = work.deferred > 0 ? DEFERRED_BYTES : PENDING_BYTES
  if (work.bytes > 0 && work.bytes + bytes >= limit) flushGpuWork(gl)
  work.bytes += bytes
}

export function countDrawnPixels(gl: WebGL2RenderingContext, width: number, height: number): void {
  const work = gpuWork(gl)
  work.pixels += width * height
  if (work.deferred === 0 && work.pixels >= PENDING_PIXELS) flushGpuWork(gl)
}

/** Waits until the GPU has done everything asked of it so far. */
export function flushGpuWork(gl: WebGL2RenderingContext): void {
  if (!gl.isContextLost()) readProbePixel(gl)
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during rendering.')
  const work = gpuWork(gl)
  work.bytes = 0
  work.pixels = 0
}

/** Browsers treat finish() as a mere flush; only reading a pixel waits. */
function readProbePixel(gl: WebGL2RenderingContext) {
  const work = gpuWork(gl)
  const bound = gl.getParameter(gl.FRAMEBUFFER_BINDING) as WebGLFramebuffer | null
  if (!work.probe) {
    work.probe = gl.createFramebuffer()
    const pixel = gl.createRenderbuffer()
    gl.bindRenderbuffer(gl.RENDERBUFFER, pixel)
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.RGBA8, 1, 1)
    gl.bindFramebuffer(gl.FRAMEBUFFER, work.probe)
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.RENDERBUFFER, pixel)
  }
  gl.bindFramebuffer(gl.FRAMEBUFFER, work.probe)
  gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, onePixel)
  gl.bindFramebuffer(gl.FRAMEBUFFER, bound)
}

/** While open, only `waitForGpu` waits for drawing, and allocations wait later. Returns the function that closes it. */
export function beginDeferredAllocations(gl: WebGL2RenderingContext): () => void {
  const work = gpuWork(gl)
  work.deferred++
  let isOpen = true
  return () => {
    if (isOpen) work.deferred--
    isOpen = false
  }
}

/** Returns a promise only when so much work is pending, or `force` is set, that the thread should let the GPU catch up. */
export function waitForGpu(
  gl: WebGL2RenderingContext,
  signal: AbortSignal | undefined,
  force = false,
): Promise<void> | undefined {
  const work = gpuWork(gl)
  if (!force && work.bytes < PENDING_BYTES && work.pixels < PENDING_PIXELS) return undefined
  signal?.throwIfAborted()
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during rendering.')
  const fence = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0)
  if (!fence) throw new GpuMemoryError('GPU fence allocation failed.')
  return pollFence(gl, fence, signal)
}

function pollFence(gl: WebGL2RenderingContext, fence: WebGLSync, signal: AbortSignal | undefined): Promise<void> {
  const work = gpuWork(gl)
  const { bytes, pixels } = work
  work.waiting++
  gl.flush()
  return new Promise<void>((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout>
    const end = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      gl.deleteSync(fence)
      work.waiting--
    }
    const fail = (error: unknown) => {
      end()
      reject(error)
    }
    const abort = () => fail(signal?.reason)
    const poll = () => {
      if (gl.isContextLost()) return fail(new GpuMemoryError('GPU context lost while waiting for rendering.'))
      const status = gl.clientWaitSync(fence, 0, 0)
      if (status === gl.WAIT_FAILED) return fail(new GpuMemoryError('GPU completion wait failed.'))
      if (status === gl.TIMEOUT_EXPIRED) {
        timer = setTimeout(poll, POLL_MS)
        return
      }
      work.bytes = Math.max(0, work.bytes - bytes)
      work.pixels = Math.max(0, work.pixels - pixels)
      end()
      resolve()
    }
    signal?.addEventListener('abort', abort, { once: true })
    timer = setTimeout(poll, 0)
  })
}

export function isAwaitingGpu(gl: WebGL2RenderingContext): boolean {
  return gpuWork(gl).waiting > 0
}

/**
 * The listener is told how many bytes some context is about to allocate, or `ALL_BYTES`, and gives back GPU memory
 * that it can do without. One listener an owner.
 */
export function onGpuMemoryPressure(owner: unknown, listener: (bytes: number) => void): () => void {
  pressureListeners.set(owner, listener)
  return () => {
    if (pressureListeners.get(owner) === listener) pressureListeners.delete(owner)
  }
}

export function reportGpuMemoryPressure(bytes: number): void {
  for (const listener of pressureListeners.values()) listener(bytes)
}
