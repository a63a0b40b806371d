import { nextTask } from '../../base/cooperative-tasks.ts'
import { GpuMemoryError } from './gpu-memory-error.ts'

/** What a context allocated and drew since its work was last known to be finished. */
interface GpuWorkCounters {
  bytes: number
  pixels: number
  passes: number
  /** So many pixels may be drawn before the next wait. Follows how fast this GPU is. */
  pixelLimit: number
  /** The end of the work that was handed over at the last wait. */
  handedOver: HandedOverWork | null
  /** When the GPU was last seen to finish something. */
  finishedAt: number
  deferred: number
  waiting: number
  /** One pixel whose read-back waits for all earlier work. */
  probe?: WebGLFramebuffer
}

interface HandedOverWork {
  fence: WebGLSync
  since: number
}

const PENDING_BYTES = 32 * 1024 * 1024
const PENDING_PIXELS = 32 * 1024 * 1024
const DEFERRED_BYTES = 128 * 1024 * 1024
/** A pass costs something even where it draws little. */
const PIXELS_OF_A_PASS = 16 * 1024
const SMALLEST_LIMIT = 1024 * 1024
const FIRST_LIMIT = 2 * SMALLEST_LIMIT
/** How long the GPU may take for what is handed over at once, so that a frame can be stopped soon. */
const LONGEST_WORK_MS = 12
const POLL_MS = 2
/** Asks pressure listeners for everything that they can give back. */
export const ALL_BYTES = 2 ** 53 - 1

const counters = new WeakMap<WebGL2RenderingContext, GpuWorkCounters>()
const pressureListeners = new Map<unknown, (bytes: number) => void>()
const onePixel = new Uint8Array(4)

function newCounters(): GpuWorkCounters {
  const limits = { pixelLimit: FIRST_LIMIT, handedOver: null, finishedAt: 0 }
  return { bytes: 0, pixels: 0, passes: 0, ...limits, deferred: 0, waiting: 0 }
}

export function gpuWork(gl: WebGL2RenderingContext): GpuWorkCounters {
  let work = counters.get(gl)
  if (!work) counters.set(gl, (work = newCounters()))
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
  work.passes++
  if (work.deferred === 0 && work.pixels >= PENDING_PIXELS) flushGpuWork(gl)
}

/** For work that takes long for its pixels: nobody knows yet how many the GPU does at a time. */
export function expectSlowWork(gl: WebGL2RenderingContext): void {
  const work = gpuWork(gl)
  work.pixelLimit = Math.min(work.pixelLimit, FIRST_LIMIT)
}

/** Waits until the GPU has done everything asked of it so far. */
export function flushGpuWork(gl: WebGL2RenderingContext): void {
  if (!gl.isContextLost()) readProbePixel(gl)
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during rendering.')
  const work = gpuWork(gl)
  if (work.handedOver) gl.deleteSync(work.handedOver.fence)
  Object.assign(work, { bytes: 0, pixels: 0, passes: 0, handedOver: null })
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

/**
 * Returns a promise only when so much work is pending, or `force` is set, that the thread should let the GPU catch up.
 * That lasts until the GPU has done what was handed over before, so that it always has something to do; with `force`,
 * until it has done everything.
 */
export function waitForGpu(
  gl: WebGL2RenderingContext,
  signal: AbortSignal | undefined,
  force = false,
): Promise<void> | undefined {
  const work = gpuWork(gl)
  const isMuch = work.bytes >= PENDING_BYTES || work.pixels + work.passes * PIXELS_OF_A_PASS >= work.pixelLimit
  if (!force && !isMuch) return undefined
  signal?.throwIfAborted()
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during rendering.')
  const newest = { fence: createFence(gl), since: performance.now() }
  const before = work.handedOver
  // A fence that is waited for is taken out of the counters, where a flush meanwhile would delete it.
  Object.assign(work, { bytes: 0, pixels: 0, passes: 0, handedOver: force ? null : newest })
  if (force) {
    if (before) gl.deleteSync(before.fence)
    return waitForAll(gl, newest, signal)
  }
  return before ? waitForEarlierWork(gl, before, signal) : undefined
}

async function waitForAll(gl: WebGL2RenderingContext, all: HandedOverWork, signal: AbortSignal | undefined) {
  const work = gpuWork(gl)
  try {
    await pollFence(gl, all.fence, signal)
  } finally {
    // The GPU is still busy with work that was given up, so the next frame waits for it.
    if (signal?.aborted && !work.handedOver) work.handedOver = all
    else gl.deleteSync(all.fence)
  }
}

async function waitForEarlierWork(gl: WebGL2RenderingContext, earlier: HandedOverWork, signal?: AbortSignal) {
  const work = gpuWork(gl)
  try {
    const hadToWait = await pollFence(gl, earlier.fence, signal)
    const now = performance.now()
    const duration = hadToWait ? now - Math.max(earlier.since, work.finishedAt) : 0
    work.finishedAt = now
    if (duration > LONGEST_WORK_MS) work.pixelLimit = Math.max(SMALLEST_LIMIT, work.pixelLimit / 2)
    else if (duration < LONGEST_WORK_MS / 2) work.pixelLimit = Math.min(PENDING_PIXELS, work.pixelLimit * 2)
  } finally {
    gl.deleteSync(earlier.fence)
  }
}

/** Answers whether the work was still going on when the thread first looked. */
function pollFence(gl: WebGL2RenderingContext, fence: WebGLSync, signal: AbortSignal | undefined): Promise<boolean> {
  const work = gpuWork(gl)
  work.waiting++
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let hasEnded = false
    const end = () => {
      hasEnded = true
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      work.waiting--
    }
    const fail = (error: unknown) => {
      end()
      reject(error)
    }
    const abort = () => fail(signal?.reason)
    const poll = () => {
      if (hasEnded) return
      if (gl.isContextLost()) return fail(new GpuMemoryError('GPU context lost while waiting for rendering.'))
      const status = gl.clientWaitSync(fence, 0, 0)
      if (status === gl.WAIT_FAILED) return fail(new GpuMemoryError('GPU completion wait failed.'))
      if (status === gl.TIMEOUT_EXPIRED) {
        timer = setTimeout(poll, POLL_MS)
        return
      }
      end()
      resolve(timer !== undefined)
    }
    signal?.addEventListener('abort', abort, { once: true })
    void nextTask().then(poll)
  })
}

/** Waits for all work so far with a fence of its own: the engine may be drawing, and waiting for its own, meanwhile. */
export async function drawingDone(gl: WebGL2RenderingContext): Promise<void> {
  const fence = createFence(gl)
  try {
    await pollFence(gl, fence, undefined)
  } finally {
    gl.deleteSync(fence)
  }
}

function createFence(gl: WebGL2RenderingContext): WebGLSync {
  const fence = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0)
  if (!fence) throw new GpuMemoryError('GPU fence allocation failed.')
  gl.flush()
  return fence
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
