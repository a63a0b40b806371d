import { errorMessage } from '../../base/error-message.ts'
import { runAsTask } from '../../base/task-list.ts'
import type { SequenceInfo } from '../../document/records/document-types.ts'
import { LazyVideoSourceManager } from '../../render/compositor/engine/lazy-video-sources.ts'
import type { DrawableSource, VideoSources } from '../../render/compositor/engine/video-source-types.ts'
import { rasterizeSvgImage } from '../../render/compositor/raster/svg-rasterizer.ts'
import { decodeAudioRequest } from '../../sound/audio-analysis.ts'
import { closeMediaResult, mediaResultTransferList } from '../media-results.ts'
import type { MediaRequest, MediaResult, PreviewWorkerCall } from '../preview-protocol.ts'

type Send = (call: Extract<PreviewWorkerCall, { type: 'media-result' }>, transfer: Transferable[]) => void

type VideoRequest = Extract<MediaRequest, { kind: 'video' }>

/** For a film that has no picture yet, or none any more: the next frame asks again. */
const NO_PICTURE_YET: MediaResult = { kind: 'video', frame: null, stamp: null, incomplete: true, unchanged: false }

/**
 * Decodes for the worker what only the page can read. Every request is answered for its own address, whatever is
 * dropped meanwhile: the worker remembers failures, and lets go by itself of what its document no longer has.
 */
export class PreviewMediaServer {
  readonly #send: Send
  readonly #createVideos: () => VideoSources
  /** The image sequences that the worker needn't describe again, by key. */
  readonly #sequences = new Map<string, { url: string; sequence: SequenceInfo }>()
  #videos: VideoSources
  #isDestroyed = false

  constructor(send: Send, createVideos: () => VideoSources = () => new LazyVideoSourceManager()) {
    this.#send = send
    this.#createVideos = createVideos
    this.#videos = createVideos()
  }

  async handle(id: number, request: MediaRequest): Promise<void> {
    let result: MediaResult | null = null
    try {
      result = await this.#resultOf(request)
      if (this.#isDestroyed) closeMediaResult(result)
      else this.#send({ type: 'media-result', id, result }, mediaResultTransferList(result))
    } catch (error) {
      if (result) closeMediaResult(result)
      const text = errorMessage(error)
      if (!this.#isDestroyed) this.#send({ type: 'media-result', id, error: text }, [])
    }
  }

  /** Drops all films: another document was opened. */
  release(): void {
    this.#sequences.clear()
    this.#videos.destroy()
    this.#videos = this.#createVideos()
  }

  /** Drops the media of an asset that were replaced. */
  evict(assetId: string): void {
    this.#sequences.delete(assetId)
    this.#videos.evict(assetId)
  }

  destroy(): void {
    this.#isDestroyed = true
    this.#sequences.clear()
    this.#videos.destroy()
  }

  #resultOf(request: MediaRequest): Promise<MediaResult> {
    if (request.kind === 'video') return this.#videoFrame(request)
    return request.kind === 'svg' ? svgPicture(request) : analysis(request)
  }

  async #videoFrame(request: VideoRequest): Promise<MediaResult> {
    const { key, url, time, flow } = request
    const videos = this.#videos
    const sequence = this.#sequenceFor(request)
    if (request.reuseSequence && !sequence) return NO_PICTURE_YET
    await videos.seekExact(key, url, time, sequence, flow)
    const source = videos.get(key)
    const hdr = videos.hdrFrameOf(key)
    const stamp = videos.frameStampOf(key)
    const incomplete = videos.isFrameIncomplete(key)
    if ((source || hdr) && stamp !== null && stamp === request.stamp) {
      return { kind: 'video', frame: null, stamp, incomplete, unchanged: true }
    }
    const copy = hdr && { ...hdr, data: hdr.data.slice() }
    try {
      const frame = source && (await copyFrame(source))
      return { kind: 'video', frame, stamp, ...(copy && { hdr: copy }), incomplete, unchanged: false }
    } catch (error) {
      // A player has no picture while it seeks, and a source that was dropped has none any more.
      if (error instanceof DOMException && error.name === 'InvalidStateError') return NO_PICTURE_YET
      throw error
    }
  }

  #sequenceFor({ key, url, reuseSequence, sequence }: VideoRequest) {
    const known = this.#sequences.get(key)
    const wanted = reuseSequence && known?.url === url ? known.sequence : sequence
    if (wanted) this.#sequences.set(key, { url, sequence: wanted })
    else this.#sequences.delete(key)
    return wanted
  }
}

/** Shares a decoded frame; everything else becomes a new picture with premultiplied colour. */
function copyFrame(source: DrawableSource): Promise<ImageBitmap> | VideoFrame {
  if (typeof VideoFrame !== 'undefined' && source instanceof VideoFrame) return source.clone()
  return createImageBitmap(source, { premultiplyAlpha: 'premultiply' })
}

async function svgPicture({ blob, hiRes, part }: Extract<MediaRequest, { kind: 'svg' }>): Promise<MediaResult> {
  const { canvas, width, height } = await rasterizeSvgImage(blob, hiRes, part)
  return { kind: 'svg', canvas: await createImageBitmap(canvas, { premultiplyAlpha: 'premultiply' }), width, height }
}

async function analysis({ request }: Extract<MediaRequest, { kind: 'analysis' }>): Promise<MediaResult> {
  const label = request.kind === 'pcm' ? 'Decoding audio' : 'Analyzing audio'
  return { kind: 'analysis', data: await runAsTask(label, () => decodeAudioRequest(request)) }
}
