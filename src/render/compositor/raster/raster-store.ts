import { isSameValue } from '../../../base/same-value.ts'
import { createLinearTexture } from '../../gpu/render-target.ts'
import { TextureRetention } from '../../gpu/texture-retention.ts'

interface StoredRaster<Raster> {
  input: unknown
  texture: WebGLTexture
  raster: Raster
}

/** One texture per key with what it was painted from. Those that no frame uses any more are deleted in time. */
export class RasterStore<Raster> {
  readonly #gl: WebGL2RenderingContext
  readonly #stored = new Map<string, StoredRaster<Raster>>()
  readonly #retention: TextureRetention

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#retention = new TextureRetention(gl, (key) => this.evict(key))
  }

  /** What was painted for the key, if it was painted from just this. */
  find(key: string, input: unknown): Raster | undefined {
    const stored = this.#stored.get(key)
    if (!stored || !isSameValue(stored.input, input)) return undefined
    this.#retention.touch(key)
    return stored.raster
  }

  /** `upload` fills the key's texture and answers what is kept with it. `input` must not change afterwards. */
  replace(key: string, input: unknown, bytes: number, upload: (texture: WebGLTexture) => Raster): Raster {
    const texture = this.#stored.get(key)?.texture ?? createLinearTexture(this.#gl)
    // Until the upload has succeeded, the texture belongs to no input.
    this.#stored.set(key, { input: undefined, texture, raster: undefined as Raster })
    this.#retention.touch(key, bytes)
    const raster = upload(texture)
    this.#stored.set(key, { input, texture, raster })
    return raster
  }

  evict(key: string): void {
    this.#retention.forget(key)
    const stored = this.#stored.get(key)
    if (!stored) return
    this.#gl.deleteTexture(stored.texture)
    this.#stored.delete(key)
  }

  /** Deletes every texture; the store stays usable. */
  clear(): void {
    for (const key of [...this.#stored.keys()]) this.evict(key)
  }
}
