import { abortableWait, runSteps, runStepsSync } from '../../../base/cooperative-tasks.ts'
import { evaluationStatus } from '../../../document/evaluation/evaluation-context.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import type { VideoFrames } from '../engine/engine-parts.ts'
import { evaluatedIn } from '../engine/evaluation-steps.ts'
import { LazyVideoSourceManager } from '../engine/lazy-video-sources.ts'
import type { DrawableSource } from '../engine/video-source-types.ts'
import type { Loadable, MediaTexture } from '../raster/raster-types.ts'
import { planVideoSeeks, type VideoSeek } from './video-seeks.ts'
import { type FootageRequest, footageRequests } from './footage-requests.ts'
import { FootageTextures } from './footage-textures.ts'
import { FrameConverter, type FramePixels } from './frame-pixels.ts'

export function createVideoFrames(engine: EngineContext): VideoFrames {
  return new DecodedVideoFrames(engine)
}

interface ShownPicture {
  time: number
  picture: Loadable<MediaTexture>
}

/** The pictures of all films that a frame shows, decoded before it is drawn. */
class DecodedVideoFrames implements VideoFrames {
  readonly #engine: EngineContext
  readonly #sources = new LazyVideoSourceManager()
  readonly #textures: FootageTextures
  readonly #converter: FrameConverter
  /** By layer id. */
  #shown = new Map<string, ShownPicture[]>()

  constructor(engine: EngineContext) {
    this.#engine = engine
    this.#textures = new FootageTextures(engine.gl)
    this.#converter = new FrameConverter(engine.gl)
  }

  async seek(
    comp: Composition,
    time: number,
    { flowCacheOnly }: { flowCacheOnly: boolean },
    signal?: AbortSignal,
  ): Promise<void> {
    const shown = (this.#shown = new Map<string, ShownPicture[]>())
    const uses = await this.#plan(comp, time, signal)
    this.#noteOfflineMedia(uses)
    const requests = footageRequests(this.#engine, uses, flowCacheOnly)
    const positions = [...requests.values()].flat().map(({ position }) => position)
    this.#textures.need(new Set(positions))
    const isCurrent = () => this.#shown === shown
    try {
      await Promise.all([...requests.values()].map((ofAsset) => this.#seekAsset(ofAsset, isCurrent, signal)))
      this.#textures.trim()
    } catch (error) {
      // What other decoders still bring is of no use any more.
      if (isCurrent()) this.#shown = new Map()
      throw error
    }
  }

  frameAt(layerId: string, time: number): Loadable<MediaTexture> {
    let nearest: ShownPicture | null = null
    for (const shown of this.#shown.get(layerId) ?? []) {
      if (!nearest || Math.abs(shown.time - time) < Math.abs(nearest.time - time)) nearest = shown
    }
    return nearest?.picture ?? null
  }

  textureBytes(): number {
    return this.#textures.bytes
  }

  evict(assetId: string): void {
    this.#sources.evict(assetId)
    this.#textures.evict(assetId)
  }

  releaseDocument(keptAssetIds: ReadonlySet<string>): void {
    this.#shown = new Map()
    for (const id of this.#sources.assetIds()) if (!keptAssetIds.has(id)) this.#sources.evict(id)
    this.#textures.release(keptAssetIds)
  }

  destroy(): void {
    this.#sources.destroy()
  }

  async #plan(comp: Composition, time: number, signal: AbortSignal | undefined) {
    const { frame } = this.#engine
    const surroundings = { compositions: [...frame.compositions.values()], assets: [...frame.assets.values()] }
    const steps = evaluatedIn(surroundings, planVideoSeeks(comp, time, frame.compositions))
    evaluationStatus.pendingAudio = false
    const uses = signal ? await runSteps(steps, signal) : runStepsSync(steps)
    if (evaluationStatus.pendingAudio) this.#engine.frameIncomplete = true
    return uses
  }

  #noteOfflineMedia(uses: readonly VideoSeek[]) {
    for (const { assetId } of uses) {
      const asset = this.#engine.frame.assets.get(assetId)
      if (asset && !asset.objectUrl) this.#engine.lackingMedia.push(asset.name)
    }
  }

  /** One picture after the other, because decoders move forward. */
  async #seekAsset(requests: readonly FootageRequest[], isCurrent: () => boolean, signal?: AbortSignal) {
    for (const request of requests) {
      const picture = this.#textures.find(request.position) ?? (await this.#decode(request, isCurrent, signal))
      if (!isCurrent()) return
      if (!picture) this.#engine.lackingMedia.push(request.asset.name)
      for (const { layerId, time } of request.uses) this.#show(layerId, { time, picture })
    }
  }

  /** A film that fails is left out, and the rest of the frame is drawn. Only a render that needs optical flow ends. */
  async #decode(request: FootageRequest, isCurrent: () => boolean, signal?: AbortSignal) {
    const { asset, mediaTime, flow } = request
    try {
      const seek = this.#sources.seekExact(asset.id, asset.objectUrl, mediaTime, asset.sequence, flow)
      const frame = await abortableWait(seek, signal)
      const pixels = await this.#converter.convert(frame)
      signal?.throwIfAborted()
      const picture = isCurrent() ? this.#upload(request, pixels ?? frame) : null
      this.#converter.giveBack(pixels)
      return picture
    } catch (error) {
      if (signal?.aborted || (flow.enabled && flow.mode === 'export')) throw error
      console.error('[engine] video frame failed', asset.name, error)
      return null
    }
  }

  /** Null for a film that has no such picture and never will. */
  #upload({ asset, position }: FootageRequest, frame: DrawableSource | FramePixels | null): Loadable<MediaTexture> {
    const sources = this.#sources
    const isIncomplete = sources.isFrameIncomplete(asset.id)
    if (isIncomplete) this.#engine.frameIncomplete = true
    if (frame || sources.hdrFrameOf(asset.id)) {
      return this.#textures.add(asset.id, isIncomplete ? null : position, frame, sources)
    }
    const hasAnswered = sources.frameStampOf(asset.id) !== null
    return hasAnswered && !isIncomplete ? null : 'pending'
  }

  #show(layerId: string, shown: ShownPicture) {
    const others = this.#shown.get(layerId)
    if (others) others.push(shown)
    else this.#shown.set(layerId, [shown])
  }
}
