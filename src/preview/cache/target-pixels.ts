import { GpuMemoryError } from '../../render/compositor/gpu/gpu-memory-error.ts'
import type { GpuRenderTarget } from '../../render/compositor/gpu/render-target.ts'

export type Pixels = Uint8Array<ArrayBuffer>

const POLL_MS = 2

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
  const { width, height } = target
  const buffer = gl.createBuffer()
  gl.bindBuffer(gl.PIXEL_PACK_BUFFER, buffer)
  gl.bufferData(gl.PIXEL_PACK_BUFFER, width * height * 4, gl.STREAM_READ)
  withReadTarget(gl, target, () => gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, 0))
  gl.bindBuffer(gl.PIXEL_PACK_BUFFER, null)
  try {
    await drawingDone(gl)
    const pixels = new Uint8Array(width * height * 4)
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, buffer)
    gl.getBufferSubData(gl.PIXEL_PACK_BUFFER, 0, pixels)
    return pixels
  } catch {
    return null
  } finally {
    gl.bindBuffer(gl.PIXEL_PACK_BUFFER, null)
    gl.deleteBuffer(buffer)
  }
}

/** A fence of its own: the engine may be drawing, and waiting for its own work, meanwhile. */
async function drawingDone(gl: WebGL2RenderingContext) {
  const fence = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0)
  if (!fence) throw new GpuMemoryError('GPU fence allocation failed.')
  gl.flush()
  try {
    let status: GLenum = gl.TIMEOUT_EXPIRED
    while (status === gl.TIMEOUT_EXPIRED && !gl.isContextLost()) {
      await new Promise((resolve) => setTimeout(resolve, POLL_MS))
      status = gl.clientWaitSync(fence, 0, 0)
    }
    if (status === gl.WAIT_FAILED || gl.isContextLost()) throw new GpuMemoryError('GPU completion wait failed.')
  } finally {
    gl.deleteSync(fence)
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
