import type { Rect } from '../../document/records/value-types.ts'

/** The bytes of a target's pixels, by rows from its first one. Waits for all drawing. */
export function readPixels(
  gl: WebGL2RenderingContext,
  { fbo }: { readonly fbo: WebGLFramebuffer },
  { x, y, w, h }: Rect,
  pixels: Uint8Array = new Uint8Array(w * h * 4),
): Uint8Array {
  gl.bindFramebuffer(gl.FRAMEBUFFER, fbo)
  gl.readPixels(x, y, w, h, gl.RGBA, gl.UNSIGNED_BYTE, pixels)
  gl.bindFramebuffer(gl.FRAMEBUFFER, null)
  return pixels
}
