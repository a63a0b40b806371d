import { textureBytes } from '../gpu/gpu-footprint.ts'
import { createLinearTexture } from '../gpu/render-target.ts'
import { sourceSize, uploadFloatTexture, uploadImageTexture } from '../gpu/texture-uploads.ts'
import type { DrawableSource, VideoSourceManager } from './video-source-types.ts'

interface Entry {
  texture: WebGLTexture
  bytes: number
  /** Of the frame that was uploaded last; null when the decoder gave none. */
  stamp: number | null
}

/**
 * Decoded frames on the GPU, one a source key: the asset's id, with "::" and a suffix where an asset is needed at
 * several times. A frame is uploaded only when the decoder presents another one.
 */
export class VideoTextures {
  readonly #gl: WebGL2RenderingContext
  readonly #entries = new Map<string, Entry>()

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
  }

  get(key: string): WebGLTexture | null {
    return this.#entries.get(key)?.texture ?? null
  }

  get bytes(): number {
    let total = 0
    for (const { bytes } of this.#entries.values()) total += bytes
    return total
  }

  upload(key: string, frame: DrawableSource, sources: VideoSourceManager, decoderKey = key): void {
    const gl = this.#gl
    const stamp = sources.frameStampOf(decoderKey)
    const known = this.#entries.get(key)
    if (known && stamp !== null && known.stamp === stamp) return
    const entry = known ?? { texture: createLinearTexture(gl), bytes: 0, stamp: null }
    this.#entries.set(key, entry)
    const float = sources.hdrFrameOf(decoderKey)
    const { width, height } = float ?? sourceSize(frame)
    if (float) uploadFloatTexture(gl, entry.texture, width, height, float.data)
    else uploadImageTexture(gl, entry.texture, frame)
    gl.generateMipmap(gl.TEXTURE_2D)
    entry.bytes = textureBytes(width, height, float ? 16 : 4, true)
    entry.stamp = stamp
  }

  /** Deletes what a frame no longer needs. */
  keepOnly(isNeeded: (key: string) => boolean): void {
    for (const [key, { texture }] of this.#entries) {
      if (isNeeded(key)) continue
      this.#gl.deleteTexture(texture)
      this.#entries.delete(key)
    }
  }

  evict(assetId: string): void {
    this.keepOnly((key) => assetIdOf(key) !== assetId)
  }
}

export function assetIdOf(sourceKey: string): string {
  return sourceKey.split('::', 1)[0]!
}
