const filters = new WeakMap<WebGLTexture, number>()
const withMipmaps = new WeakSet<WebGLTexture>()

/**
 * How a texture is read between its texels from now on; each starts with smoothing. Mipmaps are made when it is first
 * shrunk, and read one at a time: reading two takes twice as long.
 */
export function setTextureFilter(
  gl: WebGL2RenderingContext,
  texture: WebGLTexture,
  { isNearest = false, isShrunk = false },
): void {
  const smooth = isShrunk ? gl.LINEAR_MIPMAP_NEAREST : gl.LINEAR
  const filter = isNearest ? gl.NEAREST : smooth
  const needsMipmaps = filter === gl.LINEAR_MIPMAP_NEAREST && !withMipmaps.has(texture)
  if ((filters.get(texture) ?? gl.LINEAR) === filter && !needsMipmaps) return
  filters.set(texture, filter)
  gl.bindTexture(gl.TEXTURE_2D, texture)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, filter)
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, isNearest ? gl.NEAREST : gl.LINEAR)
  if (!needsMipmaps) return
  gl.generateMipmap(gl.TEXTURE_2D)
  withMipmaps.add(texture)
}

/** For a texture that has got other pixels. */
export function forgetMipmaps(texture: WebGLTexture): void {
  withMipmaps.delete(texture)
}
