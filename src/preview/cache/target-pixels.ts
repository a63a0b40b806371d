import { drawingDone } from '../../render/gpu/gpu-work.ts'
import type { GpuRenderTarget } from '../../render/gpu/render-target.ts'

export type Pixels = Uint8Array<ArrayBuffer>

/** Runs between the steps of a frame that is being drawn, so it leaves the bindings as they were. */
function withReadTarget(gl: WebGL2RenderingContext, target: GpuRenderTarget, read: () => void) {
  const bound = gl.getParameter(gl.READ_FRAMEBUFFER_BINDING) as WebGLFramebuffer | null
  gl.bindFramebuffer(gl.READ_FRAMEBUFFER, target.readableFbo)
  read()
  gl.bindFramebuffer(gl.READ_FRAMEBUFFER, bound)
}

/**
 * The target's pixels as they are now, RGBA of 8 bits in the order of its rows. The copy is made on the GPU: neither
 * the thread nor later drawing waits for it, and the target may be used again at once. Null when the GPU is lost.
 */
export async function readTargetPixels(gl: WebGL2RenderingContext, target: GpuRenderTarget): Promise<Pixels | null> {
  if (gl.isContextLost()) return null
  const readBack = new ReadBack(gl, target)
  try {
    return await readBack.read()
  } finally {
    readBack.delete()
  }
}

/** The memory for reading one target as `readTargetPixels` does, for those who do that again and again. */
export class ReadBack {
  readonly #gl: WebGL2RenderingContext
  readonly #target: GpuRenderTarget
  readonly #buffer: WebGLBuffer
  #pixels: Pixels | null = null

  constructor(gl: WebGL2RenderingContext, target: GpuRenderTarget) {
    this.#gl = gl
    this.#target = target
    this.#buffer = gl.createBuffer()
  }

  /** One at a time; the next one fills the same array. */
  async read(): Promise<Pixels | null> {
    const gl = this.#gl
    const { width, height } = this.#target
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, this.#buffer)
    // New memory each time: of a buffer that is written again, browsers discard the copy that they have made for the thread.
    gl.bufferData(gl.PIXEL_PACK_BUFFER, width * height * 4, gl.STREAM_READ)
    withReadTarget(gl, this.#target, () => gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, 0))
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, null)
    try {
      await drawingDone(gl)
      this.#pixels ??= new Uint8Array(width * height * 4)
      gl.bindBuffer(gl.PIXEL_PACK_BUFFER, this.#buffer)
      gl.getBufferSubData(gl.PIXEL_PACK_BUFFER, 0, this.#pixels)
      return this.#pixels
    } catch {
      return null
    } finally {
      gl.bindBuffer(gl.PIXEL_PACK_BUFFER, null)
    }
  }

  delete(): void {
    this.#gl.deleteBuffer(this.#buffer)
  }
}

/** The same without any GPU memory, for when there is none left; waits for all drawing. */
export function readTargetPixelsNow(gl: WebGL2RenderingContext, target: GpuRenderTarget): Pixels | null {
  if (gl.isContextLost()) return null
  const { width, height } = target
  const pixels = new Uint8Array(width * height * 4)
  withReadTarget(gl, target, () => gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels))
  return gl.isContextLost() ? null : pixels
}

/** Fills the target with pixels that were read from one of its size. */
export function writeTargetPixels(gl: WebGL2RenderingContext, target: GpuRenderTarget, pixels: Pixels): void {
  const { width, height } = target
  target.beginPass({ x: 0, y: 0, w: width, h: height }, true)
  const bound = gl.getParameter(gl.TEXTURE_BINDING_2D) as WebGLTexture | null
  gl.bindTexture(gl.TEXTURE_2D, target.drawnTexture)
  gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels)
  gl.bindTexture(gl.TEXTURE_2D, bound)
}
