const filters = new WeakMap<WebGLTexture, number>()

/** How a texture is read between its texels from now on; each starts with smoothing and without mipmaps. */
export function setTextureFilter(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
  { isNearest = false, hasMipmaps = false },
): void {
  const smooth = hasMipmaps ? gl.LINEAR_MIPMAP_LINEAR : gl.LINEAR
  const filter = isNearest ? gl.NEAREST : smooth
  if ((filters.get(texture) ?? gl.LINEAR) === filter) return
  filters.set(texture, filter)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, filter)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, isNearest ? gl.NEAREST : gl.LINEAR)
}
