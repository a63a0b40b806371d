import type { DrawableSource, FloatImage, VideoSources } from './video-source-types.ts'

interface VideoSourceOptions {
  /** Also makes a picture of EXR frames that page elements can show. */
  renderExrPreview: boolean
}
export type VideoSourceLoader = () => Promise<(options: VideoSourceOptions) => VideoSources>

let loadVideoSources: VideoSourceLoader | null = null

/** Decoding is a higher layer's business; it says here, once a thread, how its module is loaded. */
export function setVideoSourceLoader(loader: VideoSourceLoader): void {
  loadVideoSources = loader
}

/** Loads the decoders with the first video, so that documents without footage never do. */
export class LazyVideoSourceManager implements VideoSources {
  #manager: VideoSources | null = null
  #loading: ReturnType<VideoSourceLoader> | null = null
  /** Grows when sources are dropped, which ends the seeks that wait for the decoders. */
  #generation = 0

  async seekExact(...seek: Parameters<VideoSources['seekExact']>): Promise<DrawableSource | null> {
    const generation = this.#generation
    if (!this.#manager) {
      const create = await this.#load()
      if (generation !== this.#generation || !create) return null
      this.#manager ??= create({ renderExrPreview: false })
    }
    return this.#manager.seekExact(...seek)
  }

  get(key: string): DrawableSource | null {
    return this.#manager?.get(key) ?? null
  }

  isFrameIncomplete(key: string): boolean {
    return this.#manager?.isFrameIncomplete(key) ?? true
  }

  frameStampOf(key: string): number | null {
    return this.#manager?.frameStampOf(key) ?? null
  }

  hdrFrameOf(key: string): FloatImage | null {
    return this.#manager?.hdrFrameOf(key) ?? null
  }

  assetIds(): string[] {
    return this.#manager?.assetIds() ?? []
  }

  evict(assetId: string): void {
    this.#generation++
    this.#manager?.evict(assetId)
  }

  destroy(): void {
    this.#generation++
    this.#manager?.destroy()
    this.#manager = null
  }

  async #load() {
    this.#loading ??= loadVideoSources?.() ?? null
    try {
      return await this.#loading
    } catch (error) {
      this.#loading = null
      throw error
    }
  }
}
