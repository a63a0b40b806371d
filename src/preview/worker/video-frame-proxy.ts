/*
 * Serves video frames by key without decoding them: `seekExact` requests a frame through the media
 * client, and the getters read what the last accepted answer left. Maps keep the held answer, its
 * position and the running seek of a key. The newest seek wins, so an answer whose seek was
 * replaced or evicted meanwhile is closed unused. Held answers belong to the proxy, which closes
 * them on replacement, eviction and destruction.
 */
import { IdleKeys } from '../../base/idle-keys.ts'
import type { SequenceInfo } from '../../document/records/document-types.ts'
import type {
  DrawableSource,
  FloatImage,
  FrameFlowOptions,
  VideoSources,
} from '../../render/compositor/engine/video-source-types.ts'
import { closeMediaResult } from '../media-results.ts'
import type { MediaResult } from '../preview-protocol.ts'
import type { MediaRequestClient } from './media-request-client.ts'

type VideoResult = Extract<MediaResult, { kind: 'video' }>

interface Position {
  url: string
  time: number
  sequence: SequenceInfo | undefined
  /** The options of optical flow, as text. */
  flow: string
}

interface Seek extends Position {
  task: Promise<DrawableSource | null>
}

/**
 * Sequences are compared by identity, so a copy with equal contents counts as another source.
 */
const isSameSource = (a: Position | undefined, b: Position) => a?.url === b.url && a.sequence === b.sequence
const isSamePosition = (a: Position | undefined, b: Position) =>
  isSameSource(a, b) && a?.time === b.time && a.flow === b.flow

/** Decoded frames for the worker: the page decodes them, and the last one of each key in use is held here. */
export class VideoFrameProxy implements VideoSources {
  readonly #media: MediaRequestClient
  readonly #frames = new Map<string, VideoResult>()
  readonly #positions = new Map<string, Position>()
  readonly #seeks = new Map<string, Seek>()
  readonly #idle = new IdleKeys()

  constructor(media: MediaRequestClient) {
    this.#media = media
  }

  seekExact(
    key: string,
    url: string,
    time = 0,
    sequence?: SequenceInfo,
    flow?: FrameFlowOptions,
  ): Promise<DrawableSource | null> {
    this.#idle.noteUse(key)
    const wanted: Position = { url, time, sequence, flow: JSON.stringify(flow ?? null) }
    const held = this.#frames.get(key)
    // With optical flow enabled, a held frame never settles the call here; a request goes out, and
    // its answer may still say `unchanged`.
    const isShown = !flow?.enabled && held && !held.incomplete && isSamePosition(this.#positions.get(key), wanted)
    // An answer with only HDR data resolves to null, and callers get the picture from
    // `hdrFrameOf`.
    if (isShown && (held.frame || held.hdr)) return Promise.resolve(held.frame)
    const running = this.#seeks.get(key)
    if (running && isSamePosition(running, wanted)) return running.task
    // The placeholder task is replaced before this method returns, so no other caller can receive
    // it.
    const seek: Seek = { ...wanted, task: Promise.resolve(null) }
    this.#seeks.set(key, seek)
    seek.task = this.#seek(key, seek, flow).finally(() => {
      if (this.#seeks.get(key) === seek) this.#seeks.delete(key)
    })
    return seek.task
  }

  get(key: string): DrawableSource | null {
    return this.#frames.get(key)?.frame ?? null
  }

  isFrameIncomplete(key: string): boolean {
    return this.#frames.get(key)?.incomplete ?? true
  }

  frameStampOf(key: string): number | null {
    return this.#frames.get(key)?.stamp ?? null
  }

  hdrFrameOf(key: string): FloatImage | null {
    return this.#frames.get(key)?.hdr ?? null
  }

  assetIds(): string[] {
    return [...this.#frames.keys()]
  }

  evict(key: string): void {
    const held = this.#frames.get(key)
    if (held) closeMediaResult(held)
    this.#frames.delete(key)
    this.#positions.delete(key)
    this.#seeks.delete(key)
  }

  destroy(): void {
    for (const key of [...this.#frames.keys(), ...this.#seeks.keys()]) this.evict(key)
    this.#positions.clear()
  }

  async #seek(key: string, seek: Seek, flow: FrameFlowOptions | undefined): Promise<DrawableSource | null> {
    const { url, time, sequence } = seek
    const held = this.#frames.get(key)
    // Only while a picture of the same source is held does the request carry its stamp, and
    // `reuseSequence` instead of the sequence itself.
    const isHeld = isSameSource(this.#positions.get(key), seek) && Boolean(held?.frame || held?.hdr)
    const stamp = isHeld ? held!.stamp : null
    const answer = await this.#media.request({
      kind: 'video',
      key,
      url,
      time,
      ...(flow && { flow }),
      ...(sequence && (isHeld ? { reuseSequence: true } : { sequence })),
      ...(stamp !== null && { stamp }),
    })
    if (this.#seeks.get(key) !== seek) {
      closeMediaResult(answer)
      return null
    }
    return this.#hold(key, seek, answer)
  }

  #hold(key: string, { task: _task, ...position }: Seek, answer: VideoResult): DrawableSource | null {
    const held = this.#frames.get(key)
    // The held frame stays in use and only `incomplete` is updated, so nothing is closed here.
    if (answer.unchanged && held) held.incomplete = answer.incomplete
    else {
      // Idle keys are evicted only when a key gets its first frame, not when a frame is replaced.
      if (held) closeMediaResult(held)
      else for (const idle of this.#idle.take((other) => this.#seeks.has(other))) this.evict(idle)
      this.#frames.set(key, answer)
    }
    this.#positions.set(key, position)
    return this.get(key)
  }
}
