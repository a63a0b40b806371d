import { textureBytes } from '../../gpu/gpu-footprint.ts'
import { ALL_BYTES, onGpuMemoryPressure } from '../../gpu/gpu-work.ts'
import { createLinearTexture } from '../../gpu/render-target.ts'
import { currentFrame } from '../../gpu/texture-retention.ts'
import { FailedImages } from './failed-images.ts'
import { type DecodedImage, decodeImage } from './image-decoding.ts'
import type { ImageRaster, ImageRasters, ImageRequest, Loadable } from './raster-types.ts'
import { VectorParts } from './vector-parts.ts'

/** Every GPU allows it; a lost one doesn't say how much it allows. */
const LEAST_TEXTURE_SIDE = 2048
/** With more than this, pictures go that no frame has shown for a while: projects have more photos than GPUs have room. */
const MOST_BYTES = 2 ** 30
/** In frames. Shorter ones would take each other's pictures while several parts of a composition are drawn in turn. */
const REST = 50
/** Marks the key of a vector image's picture for larger sizes. */
const HIGH_RESOLUTION = '#hi'

interface CachedImage extends ImageRaster {
  bytes: number
  lastUsed: number
}

/** The pictures of image assets: decoded once and kept while there is room and the document has them. */
export class ImageTextureCache implements ImageRasters {
  readonly vectorParts: VectorParts
  readonly #gl: WebGL2RenderingContext
  readonly #mostBytes: number
  readonly #images = new Map<string, CachedImage>()
  /** Under way; an asset that is evicted meanwhile loses its load. */
  readonly #loads = new Map<string, object>()
  readonly #newLoads = new Set<Promise<void>>()
  readonly #failed = new FailedImages()
  #stopListening: (() => void) | null = null

  constructor(gl: WebGL2RenderingContext, mostBytes = MOST_BYTES) {
    this.#gl = gl
    this.#mostBytes = mostBytes
    this.vectorParts = new VectorParts(gl, (load) => {
      this.#newLoads.add(load)
      void load.finally(() => this.#newLoads.delete(load))
    })
  }

  get(request: ImageRequest): Loadable<ImageRaster> {
    const { assetId, url, isHighResolution } = request
    const key = isHighResolution ? assetId + HIGH_RESOLUTION : assetId
    const image = this.#images.get(key)
    if (image) {
      image.lastUsed = currentFrame(this.#gl)
      return image
    }
    if (!url || this.#failed.has(key, url)) return null
    if (!this.#loads.has(key)) {
      const load = this.#load(key, url, request).finally(() => this.#newLoads.delete(load))
      this.#newLoads.add(load)
    }
    return 'pending'
  }

  newLoads(): Promise<unknown> | undefined {
    if (this.#newLoads.size === 0) return undefined
    const all = Promise.all(this.#newLoads)
    this.#newLoads.clear()
    return all
  }

  async #load(key: string, url: string, { isExr, isHighResolution, onReady }: ImageRequest): Promise<void> {
    const load = {}
    this.#loads.set(key, load)
    const isCurrent = () => this.#loads.get(key) === load
    try {
      const image = await decodeImage(url, { isExr, isHighResolution, maxSide: this.#maxTextureSide() })
      try {
        if (isCurrent()) this.#store(key, image)
      } finally {
        image.close()
      }
    } catch (error) {
      if (!isCurrent()) return
      console.error('[engine] image decode failed', error)
      this.#failed.add(key, url)
    }
    if (!isCurrent()) return
    this.#loads.delete(key)
    onReady()
  }

  #maxTextureSide(): number {
    const limit = this.#gl.getParameter(this.#gl.MAX_TEXTURE_SIZE) as number | null
    return limit || LEAST_TEXTURE_SIDE
  }

  #store(key: string, image: DecodedImage): void {
    const gl = this.#gl
    const texture = createLinearTexture(gl)
    try {
      image.upload(gl, texture)
    } catch (error) {
      gl.deleteTexture(texture)
      throw error
    }
    const { width, height, isLinear, isOpaque, uploadedWidth, uploadedHeight } = image
    const bytes = textureBytes(uploadedWidth, uploadedHeight, isLinear ? 16 : 4, true)
    const texels = { width: uploadedWidth, height: uploadedHeight }
    const cached = { texture, texels, width, height, isLinear, isOpaque, bytes, lastUsed: currentFrame(gl) }
    this.#images.set(key, cached)
    this.#makeRoom()
    this.#stopListening ??= onGpuMemoryPressure(this, (wanted) => {
      if (wanted === ALL_BYTES) this.#evictUnused()
    })
  }

  /** The pictures that have rested longest go first. */
  #makeRoom(): void {
    let total = this.residentBytes()
    if (total <= this.#mostBytes) return
    const latest = currentFrame(this.#gl) - REST
    const resting = [...this.#images].filter(([, { lastUsed }]) => lastUsed < latest)
    resting.sort(([, a], [, b]) => a.lastUsed - b.lastUsed)
    for (const [key, { bytes }] of resting) {
      if (total <= this.#mostBytes) return
      this.#delete(key)
      total -= bytes
    }
  }

  /** What the last three frames didn't show can be decoded again when it is needed. */
  #evictUnused(): void {
    const oldest = currentFrame(this.#gl) - 2
    for (const [key, { lastUsed }] of this.#images) if (lastUsed < oldest) this.#delete(key)
  }

  residentBytes(): number {
    let total = 0
    for (const { bytes } of this.#images.values()) total += bytes
    return total
  }

  assetIds(): string[] {
    const keys = [...this.#images.keys(), ...this.#loads.keys(), ...this.#failed.keys()]
    return [
      ...new Set(keys.map((key) => (key.endsWith(HIGH_RESOLUTION) ? key.slice(0, -HIGH_RESOLUTION.length) : key))),
    ]
  }

  keepOnly(assetIds: { has(assetId: string): boolean }): void {
    for (const id of this.assetIds()) if (!assetIds.has(id)) this.evict(id)
  }

  evict(assetId: string): void {
    for (const key of [assetId, assetId + HIGH_RESOLUTION]) {
      this.#loads.delete(key)
      this.#failed.delete(key)
      this.#delete(key)
    }
  }

  #delete(key: string): void {
    const image = this.#images.get(key)
    if (!image) return
    this.#gl.deleteTexture(image.texture)
    this.#images.delete(key)
    if (this.#images.size > 0) return
    this.#stopListening?.()
    this.#stopListening = null
  }

  clear(): void {
    for (const id of this.assetIds()) this.evict(id)
    this.vectorParts.clear()
  }
}
