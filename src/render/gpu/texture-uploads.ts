import { type AnyCanvas, requireFloatTargets } from './gpu-context.ts'
import { accountAllocation } from './render-target.ts'

/** Fills the texture with the upper left part of a canvas, in premultiplied colour. */
export function uploadCanvasPart(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
  canvas: OffscreenCanvas,
  { width, height }: { width: number; height: number },
): void {
  accountAllocation(gl, width * height * 4, false)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true)
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, canvas)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
}

/** Fills the texture with an image, by default with premultiplied colour. */
export function uploadImageTexture(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
  source: TexImageSource,
  premultiply = true,
): void {
  const { width, height } = sourceSize(source)
  accountAllocation(gl, width * height * 4, false)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, premultiply)
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, source)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
}

/** The size in pixels, whatever kind of source it is. */
export function sourceSize(source: TexImageSource): { width: number; height: number } {
  const sizes = source as unknown as Record<string, number | undefined>
  const first = (...names: string[]) => names.map((name) => sizes[name]).find((size) => size) ?? 0
  return {
    width: first('videoWidth', 'displayWidth', 'naturalWidth', 'width'),
    height: first('videoHeight', 'displayHeight', 'naturalHeight', 'height'),
  }
}

/** Whether the decoder says that a frame has no alpha. False when that isn't known. */
export function isOpaqueFrame(source: TexImageSource): boolean {
  if (typeof VideoFrame === 'undefined' || !(source instanceof VideoFrame)) return false
  return source.format !== null && !source.format.includes('A')
}

/** Keeps only the canvas's alpha, one byte a pixel. */
export function uploadAlphaTexture(gl: WebGL2RenderingContext, texture: WebGLTexture, canvas: AnyCanvas): void {
  accountAllocation(gl, canvas.width * canvas.height, false)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.ALPHA, gl.ALPHA, gl.UNSIGNED_BYTE, canvas)
}

/** Fills the texture with RGBA bytes as they are. */
export function uploadByteTexture(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
  { width, height, data }: { width: number; height: number; data: Uint8Array },
): void {
  accountAllocation(gl, data.length, false)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, data)
}

/** Fills the texture with 32-bit floats, RGBA. */
export function uploadFloatTexture(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
  width: number,
  height: number,
  data: Float32Array,
): void {
  requireFloatTargets(gl)
  if (Math.max(width, height) > (gl.getParameter(gl.MAX_TEXTURE_SIZE) as number)) {
    throw new Error("EXR exceeds this GPU's maximum texture size.")
  }
  accountAllocation(gl, width * height * 16, false)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
  gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false)
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA32F, width, height, 0, gl.RGBA, gl.FLOAT, data)
}
