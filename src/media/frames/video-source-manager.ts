/*
 * Answers seeks for decoded frames, one at a time for each key, and remembers the last answer with
 * a stamp that changes when the picture may have changed. A seek waits in its key's queue, opens
 * the entry if there is none, takes a frame from it directly or through optical flow, and is then
 * stored as presented. Readers such as `get` and `frameStampOf` look at that stored answer first
 * and at the entry only without one. A shared epoch, raised by each release, makes work that began
 * earlier come to nothing.
 */
import { IdleKeys } from '../../base/idle-keys.ts'
import type { SequenceInfo } from '../../document/records/document-types.ts'
import type {
  DrawableSource,
  FrameFlowOptions,
  VideoSources,
} from '../../render/compositor/engine/video-source-types.ts'
import { readContainer } from '../../sound/media-container.ts'
import { mediaAtObjectUrl } from '../asset-store/asset-media.ts'
import { ExrFrameCache } from '../exr/exr-frame-cache.ts'
import { isExrFile } from '../exr/exr-header.ts'
import type { ExrImage } from '../exr/exr-types.ts'
import { UnsupportedFootage } from '../optical-flow/flow-endpoint.ts'
import { OpticalFlowSampler, type FlowSampleAnswer } from '../optical-flow/flow-sampler.ts'
import { readFrameIndex } from './frame-index.ts'
import { nextFrameStamp } from './frame-stamp.ts'
import { readQuickTimeSampleTable } from './quicktime-table.ts'
import { rangesOfUrl } from './sample-bytes.ts'
import { EXR_CACHE_BYTES, SequenceEntry, sequenceSampleTable, type SequenceHost } from './sequence-entry.ts'
import { VideoEntry } from './video-entry.ts'

export interface VideoSourceOptions {
  /** Whether EXR frames are also drawn as 8-bit pictures. */
  renderExrPreview?: boolean
}

/** The last answer of a seek. */
interface Presented {
  source: DrawableSource | null
  /**
   * Names the kind of answer and the frame it was made from. Two equal ones in a row keep the same
   * stamp.
   */
  signature: string
  stamp: number
  incomplete: boolean
}

interface Seek {
  key: string
  url: string
  time: number
  sequence: SequenceInfo | undefined
  flow: FrameFlowOptions | undefined
}

const MAX_FLOW_TIMES = 1_000_000
/** Each takes some seconds at most. */
const MAX_TRIES = 10

/**
 * Gives every reader of media one decoded frame per key, at an exact time of the medium. Each open film holds a decoder
 * with several frames, so one that is no longer asked for is closed when another opens.
 */
export class VideoSourceManager implements VideoSources {
  readonly #host: SequenceHost
  readonly #entries = new Map<string, VideoEntry | SequenceEntry>()
  /**
   * Notes when each key was last asked for, from which the idle ones are found when another film
   * opens.
   */
  readonly #idle = new IdleKeys()
  /** What takes the place of films that the browser can't play. */
  readonly #replacements = new WeakMap<VideoEntry | SequenceEntry, Promise<SequenceEntry | null>>()
  readonly #flow = new OpticalFlowSampler()
  readonly #urls = new Map<string, string>()
  /**
   * The end of each key's chain of seeks. It never rejects, and it is removed once nothing follows
   * it.
   */
  readonly #queues = new Map<string, Promise<unknown>>()
  readonly #flowTimes = new Map<string, Promise<readonly number[]>>()
  readonly #presented = new Map<string, Presented>()
  /**
   * The newest scrub seek with optical flow for each key. Older ones that haven't begun are
   * skipped.
   */
  readonly #latestScrub = new Map<string, number>()
  #seekId = 0
  /** Whatever began before a release counts for nothing. */
  #epoch = 0

  constructor({ renderExrPreview = true }: VideoSourceOptions = {}) {
    this.#host = { renderExrPreview, exrFrames: new ExrFrameCache(EXR_CACHE_BYTES) }
  }

  /**
   * Seeks of one key run in the order of their calls, those of different keys side by side. Null
   * means no frame, a release in the meantime, or a newer scrub.
   */
  seekExact(
    key: string,
    url: string,
    time: number,
    sequence?: SequenceInfo,
    flow?: FrameFlowOptions,
  ): Promise<DrawableSource | null> {
    const epoch = this.#epoch
    const id = ++this.#seekId
    this.#idle.noteUse(key)
    const isScrub = Boolean(flow?.enabled) && flow?.mode === 'scrub'
    // Set at the call and not when the seek's turn comes, so that waiting seeks can see that they
    // are overtaken. With one under way and two more queued, the first of those two gives null and
    // only the last is worked out.
    if (isScrub) this.#latestScrub.set(key, id)
    const isOvertaken = () => isScrub && this.#latestScrub.get(key) !== id
    const seek = (this.#queues.get(key) ?? Promise.resolve()).then(() => {
      if (epoch !== this.#epoch || !url || isOvertaken()) return null
      return this.#seek({ key, url, time, sequence, flow })
    })
    // A failure is swallowed only for the queue, so the next seek still runs; the caller gets it
    // through `seek`.
    const queued = seek
      .catch(() => {})
      .then(() => {
        // A later seek may have put its own promise here, and removing that would let the next one
        // run beside it.
        if (this.#queues.get(key) === queued) this.#queues.delete(key)
      })
    this.#queues.set(key, queued)
    return seek
  }

  /** For those who ask once: a busy browser may take a while to say that it can't play a film. */
  async seekPatiently(key: string, url: string, time: number, sequence?: SequenceInfo): Promise<DrawableSource | null> {
    const epoch = this.#epoch
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      const frame = await this.seekExact(key, url, time, sequence)
      // Null is tried again only while the entry is still loading. After a release or a final
      // null, more tries would change nothing.
      if (frame || epoch !== this.#epoch || !this.isFrameIncomplete(key)) return frame
    }
    return null
  }

  get(key: string): DrawableSource | null {
    const presented = this.#presented.get(key)
    // A stored answer without a picture stays null here. Falling back to the entry would show an
    // older frame in its place.
    return presented ? presented.source : (this.#entries.get(key)?.drawable ?? null)
  }

  frameStampOf(key: string): number | null {
    return this.#presented.get(key)?.stamp ?? this.originalStampOf(key)
  }

  originalStampOf(key: string): number | null {
    return this.#entries.get(key)?.frameStamp ?? null
  }

  hdrFrameOf(key: string): ExrImage | null {
    const entry = this.#entries.get(key)
    // Undefined, when nothing has been presented yet, doesn't count as failed; only a stored null
    // does.
    const hasFailed = this.#presented.get(key)?.source === null
    return entry instanceof SequenceEntry && !hasFailed ? entry.hdrFrame : null
  }

  isFrameIncomplete(key: string): boolean {
    return this.#presented.get(key)?.incomplete ?? true
  }

  assetIds(): string[] {
    return [...this.#entries.keys()]
  }

  /**
   * Closes one entry but raises the epoch for all keys, so running seeks of other keys are void
   * too. Their entries stay open, but their stored answers are gone until the next seek.
   */
  evict(key: string): void {
    this.#epoch++
    this.#flow.clear()
    this.#presented.clear()
    this.#flowTimes.delete(key)
    this.#urls.delete(key)
    this.#close(key)
  }

  destroy(): void {
    // Evicting covers only keys with an open entry, so the maps are cleared again below for the
    // rest.
    for (const key of [...this.#entries.keys()]) this.evict(key)
    this.#epoch++
    this.#flow.clear()
    this.#presented.clear()
    this.#flowTimes.clear()
    this.#urls.clear()
    this.#latestScrub.clear()
  }

  /**
   * Unlike `evict` it leaves the epoch alone, so closing idle films doesn't disturb the seek that
   * made room for itself.
   */
  #close(key: string) {
    this.#entries.get(key)?.destroy()
    this.#entries.delete(key)
    this.#presented.delete(key)
  }

  async #seek(seek: Seek): Promise<DrawableSource | null> {
    const { key, url, flow } = seek
    const known = this.#urls.get(key)
    if (known !== undefined && known !== url) this.evict(key)
    // Read after the eviction above, which raises it. Taken earlier, a change of URL would void
    // the very seek that brought it.
    const epoch = this.#epoch
    this.#urls.set(key, url)
    const previous = this.#presented.get(key)
    this.#presented.delete(key)
    const answer = flow?.enabled ? await this.#interpolated(seek, flow) : await this.#held(seek)
    if (epoch !== this.#epoch) {
      // An export must not go on with a gap, so it fails where other seeks just give null.
      if (flow?.enabled && flow.mode === 'export') throw new Error('Optical Flow source changed during export')
      return null
    }
    const kind = flow?.enabled ? `flow:${flow.engine}:${flow.resolution ?? 1}` : 'held'
    const signature = `${kind}:${answer.signature}`
    // An incomplete answer gets a new stamp even when its signature is the same, as a better
    // picture may follow.
    const isSame = previous?.signature === signature && !answer.incomplete
    const stamp = isSame ? previous.stamp : nextFrameStamp()
    this.#presented.set(key, { source: answer.source, signature, stamp, incomplete: answer.incomplete })
    return answer.source
  }

  async #held(seek: Seek): Promise<FlowSampleAnswer> {
    const source = await this.#seekOriginal(seek, seek.time)
    // Without a stamp from the entry nobody can tell whether the picture changed, so a unique one
    // makes the signature differ each time.
    const stamp = this.originalStampOf(seek.key) ?? `?${nextFrameStamp()}`
    // Looked up after the seek, because a sequence may have replaced the film meanwhile, and that
    // is never loading.
    const entry = this.#entries.get(seek.key)
    return {
      source,
      signature: source ? `original:${stamp}` : 'none',
      incomplete: entry instanceof VideoEntry && entry.isLoading,
    }
  }

  #interpolated(seek: Seek, flow: FrameFlowOptions): Promise<FlowSampleAnswer> {
    const { key, url, sequence } = seek
    const isExr = sequence && isExrFile({ name: '', type: sequence.mime })
    const unsupported = flow.unsupported ?? (isExr ? 'EXR footage is not supported by Optical Flow' : undefined)
    // The key changes with the URL, the frame rate and the number of pictures, so frames kept for
    // other timing aren't mixed in.
    const source = {
      key: `${url}:${sequence?.fps ?? ''}:${sequence?.sizes.length ?? ''}`,
      frameTimes: () => this.#frameTimes(seek),
      frameAt: (time: number) => this.#seekOriginal(seek, time),
    }
    this.#ensure(key, url, sequence)
    return this.#flow.sample(source, seek.time, unsupported ? { ...flow, unsupported } : flow)
  }

  async #frameTimes({ key, url, sequence }: Seek): Promise<readonly number[]> {
    const entry = this.#ensure(key, url, sequence)
    if (entry instanceof SequenceEntry) return entry.flowTimes
    let times = this.#flowTimes.get(key)
    // The promise itself is stored, so later seeks of the key share one reading of the packets.
    if (!times) this.#flowTimes.set(key, (times = buildFlowTimingIndex(url)))
    return times
  }

  async #seekOriginal({ key, url, sequence, flow }: Seek, time: number): Promise<DrawableSource | null> {
    const entry = this.#ensure(key, url, sequence)
    // Optical flow keeps the frames that it was given, so they have to be the right ones.
    const frame = await entry.frameAt(time, flow?.mode === 'export' || flow?.enabled)
    // The film may have turned out to be one that is decoded frame by frame.
    const replacement = frame ? null : await this.#replacements.get(entry)
    // The replacement is found through the entry that failed, even though the key already leads to
    // the new one.
    return replacement ? replacement.frameAt(time) : frame
  }

  #ensure(key: string, url: string, sequence: SequenceInfo | undefined): VideoEntry | SequenceEntry {
    let entry = this.#entries.get(key)
    if (entry instanceof SequenceEntry && sequence) entry.conform(sequence)
    if (entry) return entry
    this.#idle.noteUse(key)
    // Keys with queued seeks are reported as busy, since closing them would take the decoder from
    // a seek under way.
    for (const idle of this.#idle.take((other) => this.#queues.has(other))) this.#close(idle)
    entry = sequence
      ? new SequenceEntry(mediaAtObjectUrl(url) ?? url, sequenceSampleTable(sequence), this.#host, sequence.fps)
      : this.#createVideo(key, url)
    this.#entries.set(key, entry)
    return entry
  }

  #createVideo(key: string, url: string): VideoEntry {
    const entry: VideoEntry = new VideoEntry(url, () => {
      // The player can report both a film without pictures and an error; one replacement is
      // enough.
      if (this.#replacements.has(entry)) return
      this.#replacements.set(
        entry,
        this.#replaceBySequence(key, url, entry).catch(() => null),
      )
    })
    return entry
  }

  async #replaceBySequence(key: string, url: string, video: VideoEntry): Promise<SequenceEntry | null> {
    const table = await readQuickTimeSampleTable(await rangesOfUrl(url))
    // Reading the table takes time, and the key may have been closed or opened anew since. A
    // sequence stored now would then push out the wrong entry.
    if (!table || this.#entries.get(key) !== video) return null
    const sequence = new SequenceEntry(url, table, this.#host)
    this.#entries.set(key, sequence)
    video.destroy()
    return sequence
  }
}

/** When each frame begins, from the packets alone. Fails for films that can't be interpolated. */
function buildFlowTimingIndex(url: string): Promise<readonly number[]> {
  return readContainer(url, async (input) => {
    const track = await input.getPrimaryVideoTrack()
    if (!track) throw new Error('No video timing track')
    if (await track.hasHighDynamicRange()) throw new UnsupportedFootage('HDR footage is not supported by Optical Flow')
    if (await track.canBeTransparent())
      throw new UnsupportedFootage('Transparent footage is not supported by Optical Flow')
    // One more than the limit is asked for: a film of exactly 1,000,000 frames passes, and a
    // longer one shows itself by the 1,000,001st time without being read to its end.
    const { times } = await readFrameIndex(input, track, MAX_FLOW_TIMES + 1)
    if (times.length > MAX_FLOW_TIMES) throw new Error('Source exceeds the bounded Optical Flow timestamp index')
    return times
  })
}
