import { registerGpuFootprint } from '../../gpu/gpu-footprint.ts'
import { GpuMemoryError } from '../../gpu/gpu-memory-error.ts'
import { createLinearTexture } from '../../gpu/render-target.ts'

/** Numbers that a shader looks up by texel, four at a time. */
export class FloatTable {
  readonly texture: WebGLTexture
  readonly #gl: WebGL2RenderingContext
  readonly #unregister: () => void
  #bytes = 0

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.texture = createLinearTexture(gl)
    // Without an extension, floats can't be smoothed.
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.NEAREST)
    this.#unregister = registerGpuFootprint(gl, () => this.#bytes)
  }

  fill(width: number, height: number, numbers: Float32Array<ArrayBuffer>): void {
    const gl = this.#gl
    gl.bindTexture(gl.TEXTURE_2D, this.texture)
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA32F, width, height, 0, gl.RGBA, gl.FLOAT, numbers)
    if (gl.isContextLost()) throw new GpuMemoryError('GPU context lost during rendering.')
    this.#bytes = numbers.byteLength
  }

  delete(): void {
    this.#unregister()
    this.#gl.deleteTexture(this.texture)
  }
}
