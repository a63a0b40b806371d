import type { Rect } from '../../document/records/value-types.ts'
import { GpuMemoryError, isGpuMemoryError } from './gpu-memory-error.ts'
import type { RenderTarget, TargetFormat } from './gpu-types.ts'
import { ALL_BYTES, countAllocation, flushGpuWork, gpuWork, reportGpuMemoryPressure } from './gpu-work.ts'
import { containsPixels, subtractPixels, unitePixels } from './pixel-rect.ts'
import { trimAllFreeTargets, trimFreeTargets } from './target-pool-registry.ts'

export const BYTES_PER_PIXEL: Record<TargetFormat, number> = { rgba8: 4, rgba16f: 8, rgba32f: 16 }

const TRANSPARENT = [0, 0, 0, 0]

/** Frame targets that may lack their storage, as nobody has asked yet. */
const unconfirmed = new WeakMap<WebGL2RenderingContext, Set<GpuRenderTarget>>()
/** Contexts that ran out of memory once. */
const scarce = new WeakSet<WebGL2RenderingContext>()

/**
 * A target that clears itself only where somebody would see what an earlier use left behind: most are drawn, read
 * where they were drawn, and released without any clearing.
 */
export class GpuRenderTarget implements RenderTarget {
  readonly #gl: WebGL2RenderingContext
  readonly #texture: WebGLTexture
  readonly #fbo: WebGLFramebuffer
  readonly width: number
  readonly height: number
  readonly #format: TargetFormat
  drawn: Rect | null = null
  opaque: Rect | null = null
  /** The context's frame in which the target was last handed out. */
  lastUsed = 0
  /** Where pixels of an earlier use may still lie, except within `drawn`. */
  #leftover: Rect | null = null

  /** Without storage, which `allocate` gives it. */
  constructor(gl: WebGL2RenderingContext, width: number, height: number, format: TargetFormat) {
    this.#gl = gl
    this.width = width
    this.height = height
    this.#format = format
    this.#texture = createLinearTexture(gl)
    const fbo = gl.createFramebuffer() as WebGLFramebuffer | null
    if (!fbo) {
      gl.deleteTexture(this.#texture)
      throw new GpuMemoryError('Failed to create framebuffer: GPU allocation failed.')
    }
    this.#fbo = fbo
  }

  get texture(): WebGLTexture {
    this.#clearLeftover()
    return this.#texture
  }

  get drawnTexture(): WebGLTexture {
    return this.#texture
  }

  get fbo(): WebGLFramebuffer {
    this.#clearLeftover()
    this.drawn = { x: 0, y: 0, w: this.width, h: this.height }
    this.opaque = null
    return this.#fbo
  }

  /** For reading pixels; what is drawn stays as it is known. */
  get readableFbo(): WebGLFramebuffer {
    this.#clearLeftover()
    return this.#fbo
  }

  /** From now on everything counts as transparent. */
  reset(): void {
    this.#leftover = unitePixels(this.#leftover, this.drawn)
    this.drawn = null
    this.opaque = null
  }

  /** Gives the framebuffer to a pass that is about to write every pixel of the region, or at least may write it. */
  beginPass(region: Rect, writesEveryPixel: boolean): WebGLFramebuffer {
    this.opaque = null
    const coversDrawn = writesEveryPixel && containsPixels(region, this.drawn)
    // What is drawn must stay one rectangle without leftovers in it.
    if (!coversDrawn && !(this.drawn && containsPixels(this.drawn, region))) this.#clearLeftover()
    this.drawn = unitePixels(this.drawn, region)
    if (containsPixels(this.drawn, this.#leftover)) this.#leftover = null
    return this.#fbo
  }

  copyRegion(source: RenderTarget, { x, y, w, h }: Rect): WebGLTexture {
    const gl = this.#gl
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, (source as GpuRenderTarget).readableFbo)
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, this.#fbo)
    gl.blitFramebuffer(x, y, x + w, y + h, x, y, x + w, y + h, gl.COLOR_BUFFER_BIT, gl.NEAREST)
    this.#leftover = unitePixels(this.#leftover, { x, y, w, h })
    return this.#texture
  }

  /** Gives it new storage, which the browser zeroes. With `isAsking`, the thread waits to hear whether there was room. */
  allocate(isAsking: boolean): void {
    const gl = this.#gl
    gl.bindTexture(gl.TEXTURE_2D, this.#texture)
    defineStorage(gl, this.width, this.height, this.#format)
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#fbo)
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, this.#texture, 0)
    try {
      if (isAsking) checkAllocation(gl)
    } finally {
      gl.bindFramebuffer(gl.FRAMEBUFFER, null)
    }
  }

  fill(region: Rect, value: readonly [number, number, number, number]): void {
    const gl = this.#gl
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.beginPass(region, true))
    this.#clear([region], value)
  }

  delete(): void {
    unconfirmed.get(this.#gl)?.delete(this)
    this.#gl.deleteTexture(this.#texture)
    this.#gl.deleteFramebuffer(this.#fbo)
  }

  #clearLeftover() {
    const pieces = subtractPixels(this.#leftover, this.drawn)
    this.#leftover = null
    if (pieces.length === 0) return
    const gl = this.#gl
    const bound = gl.getParameter(gl.FRAMEBUFFER_BINDING) as WebGLFramebuffer | null
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#fbo)
    this.#clear(pieces, TRANSPARENT)
    gl.bindFramebuffer(gl.FRAMEBUFFER, bound)
  }

  #clear(pieces: readonly Rect[], value: readonly number[]) {
    const gl = this.#gl
    gl.enable(gl.SCISSOR_TEST)
    for (const { x, y, w, h } of pieces) {
      gl.scissor(x, y, w, h)
      gl.clearBufferfv(gl.COLOR, 0, value as number[])
    }
    gl.disable(gl.SCISSOR_TEST)
  }
}

/** Counts bytes about to be allocated; unless `notify` is off, free targets and caches make room first. */
export function accountAllocation(gl: WebGL2RenderingContext, bytes: number, notify = true): void {
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost before allocation.')
  if (notify) {
    trimFreeTargets(gl, bytes)
    reportGpuMemoryPressure(bytes)
  }
  countAllocation(gl, bytes)
}

/** A new 2D texture, bound, smoothed and clamped at its edges. */
export function createLinearTexture(gl: WebGL2RenderingContext): WebGLTexture {
  const texture = gl.createTexture() as WebGLTexture | null
  if (!texture) throw new GpuMemoryError('GPU texture allocation failed.')
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
  return texture
}

/**
 * A new transparent target, which the caller deletes. When memory runs out, everything that can be given back is,
 * and the allocation is tried once more. `notify` off spares the caches, for those that allocate for themselves.
 */
export function createRenderTarget(
  gl: WebGL2RenderingContext,
  width: number,
  height: number,
  format: TargetFormat = 'rgba8',
  notify = true,
): GpuRenderTarget {
  const bytes = width * height * BYTES_PER_PIXEL[format]
  accountAllocation(gl, bytes, notify)
  try {
    return allocateTarget(gl, width, height, format)
  } catch (error) {
    if (!isGpuMemoryError(error) || gl.isContextLost()) throw error
    gl.getError()
    freeMemory(gl, notify)
    gpuWork(gl).bytes = bytes
    return allocateTarget(gl, width, height, format)
  }
}

function allocateTarget(gl: WebGL2RenderingContext, width: number, height: number, format: TargetFormat) {
  const target = new GpuRenderTarget(gl, width, height, format)
  try {
    target.allocate(true)
    return target
  } catch (error) {
    target.delete()
    throw error
  }
}

/**
 * The same for drawing a frame. Asking the GPU whether there was room would make the thread wait for it, so that is done
 * once a frame, by `confirmAllocations`.
 */
export function createFrameTarget(
  gl: WebGL2RenderingContext,
  width: number,
  height: number,
  format: TargetFormat = 'rgba8',
  notify = true,
): GpuRenderTarget {
  if (scarce.has(gl)) return createRenderTarget(gl, width, height, format, notify)
  accountAllocation(gl, width * height * BYTES_PER_PIXEL[format], notify)
  const target = new GpuRenderTarget(gl, width, height, format)
  target.allocate(false)
  const made = unconfirmed.get(gl)
  if (made) made.add(target)
  else unconfirmed.set(gl, new Set([target]))
  return target
}

/**
 * Whether there was room for every frame target made since the last time. If not, what was drawn since then is worthless
 * and has to be drawn again, also what caches took of it, which `release` drops. Memory is freed for that, the targets
 * that are still held get theirs, and from now on each new one is asked about at once.
 */
export function confirmAllocations(gl: WebGL2RenderingContext, release: () => void): boolean {
  const made = unconfirmed.get(gl)
  if (!made?.size) return true
  const hasFailed = hasAllocationFailed(gl)
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during allocation.')
  if (hasFailed) {
    scarce.add(gl)
    release()
    freeMemory(gl, true)
  }
  const held = hasFailed ? [...made] : []
  made.clear()
  for (const target of held) target.allocate(true)
  return !hasFailed
}

/** Drawing into a target without storage is an error of its own. */
function hasAllocationFailed(gl: WebGL2RenderingContext): boolean {
  let hasFailed = false
  for (let error = gl.getError(); error !== gl.NO_ERROR; error = gl.getError()) {
    hasFailed ||= error === gl.OUT_OF_MEMORY || error === gl.INVALID_FRAMEBUFFER_OPERATION
  }
  return hasFailed
}

/** Gives back everything that can be. `notify` as in `createRenderTarget`. */
function freeMemory(gl: WebGL2RenderingContext, notify: boolean) {
  trimAllFreeTargets(gl)
  if (notify) reportGpuMemoryPressure(ALL_BYTES)
  flushGpuWork(gl)
}

function defineStorage(gl: WebGL2RenderingContext, width: number, height: number, format: TargetFormat) {
  if (format === 'rgba32f') gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA32F, width, height, 0, gl.RGBA, gl.FLOAT, null)
  else if (format === 'rgba16f')
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA16F, width, height, 0, gl.RGBA, gl.HALF_FLOAT, null)
  else gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
}

function checkAllocation(gl: WebGL2RenderingContext) {
  const status = gl.checkFramebufferStatus(gl.FRAMEBUFFER)
  const error = gl.getError()
  if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during allocation.')
  if (error === gl.OUT_OF_MEMORY) throw new GpuMemoryError()
  if (status !== gl.FRAMEBUFFER_COMPLETE) {
    throw new GpuMemoryError(`GPU render-target allocation failed (framebuffer ${status}).`)
  }
}
