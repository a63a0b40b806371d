import type { Input, InputVideoTrack, VideoSample, VideoSampleSink } from 'mediabunny'
import { lastIndexAtOrBefore } from '../../base/ascending-values.ts'
import { isHdrFrame } from '../../render/compositor/footage/frame-pixels.ts'
import { mediaStartOf, openContainer } from '../../sound/media-container.ts'
import { nearestWholeFrame, sampleIndexAt } from './frame-grid.ts'
import { readFrameIndex, type FrameIndex } from './frame-index.ts'
import { nextFrameStamp } from './frame-stamp.ts'
import { PassedFrames } from './passed-frames.ts'
import { sizeOfUrl } from './sample-bytes.ts'
import { inTrueColors } from './sample-copies.ts'
import { turnedFrame } from './turned-frame.ts'
import { usualMatrix } from './usual-matrix.ts'

/** Larger files are left to the browser's own player, unless frames have to be exact. */
const MAX_BYTES = 1_200_000_000
/** Up to here a later frame is reached by decoding on; beyond, from its keyframe. */
const FORWARD_SECONDS = 5
const STALL_MS = 4000
const TIMEOUT_STEP_MS = 250

export interface ProbedVideo {
  reader: DemuxedFrameReader | null
  /** Null when the file can't be read, or is too large. */
  index: FrameIndex | null
  /** The file's own time at which media time is 0. */
  start: number
  isTooLarge: boolean
}

type Acceleration = 'prefer-hardware' | 'no-preference'

/**
 * Decodes exactly the frame that covers a time, where the browser's player only seeks to about there. Frames come
 * upright, and at the times at which they play.
 */
export class DemuxedFrameReader {
  readonly #input: Input
  readonly #track: InputVideoTrack
  readonly #index: FrameIndex
  #acceleration: Acceleration
  #stream: AsyncGenerator<VideoSample, void, unknown> | null = null
  /** Which frame is shown, and beyond which one the film has none; -1 for none. */
  #shown = -1
  #end = -1
  /** The newest frame that the stream gave; and where the way last turned back, up to which frames are kept. */
  #reached = -1
  #turned = -1
  readonly #passed: PassedFrames
  /** Frames that can't be decoded. The last whole one before them stands in, or else the next. */
  readonly #damaged = new Set<number>()
  #sample: VideoSample | null = null
  #last: Promise<unknown> = Promise.resolve()
  #isDestroyed = false
  #frame: VideoFrame | OffscreenCanvas | null = null
  #frameStamp = nextFrameStamp()
  #hasFailed = false

  private constructor(input: Input, track: InputVideoTrack, index: FrameIndex, acceleration: Acceleration) {
    this.#input = input
    this.#track = track
    this.#index = index
    this.#acceleration = acceleration
    this.#passed = new PassedFrames(track.displayWidth, track.displayHeight)
  }

  /** Reads the file's index. */
  static async probe(url: string, isAnySize = false): Promise<ProbedVideo> {
    const probed: ProbedVideo = { reader: null, index: null, start: 0, isTooLarge: false }
    const input = await openContainer(url)
    try {
      const track = await input.getPrimaryVideoTrack()
      probed.start = await mediaStartOf(input)
      probed.isTooLarge = !isAnySize && (await sizeOfUrl(url)) > MAX_BYTES
      const index = track && !probed.isTooLarge ? await readFrameIndex(input, track) : null
      if (!track || !index?.times.length) return probed
      probed.index = index
      if (await track.canDecode()) {
        const acceleration = await supportedAcceleration(track)
        probed.reader = new DemuxedFrameReader(input, await withKnownColors(track), index, acceleration)
      }
      return probed
    } catch {
      return probed
    } finally {
      if (!probed.reader) input.dispose()
    }
  }

  /** The decoded frame. It is closed when the next one takes its place. */
  get frame(): VideoFrame | OffscreenCanvas | null {
    return this.#frame
  }

  /** Changes with the frame. */
  get frameStamp(): number {
    return this.#frameStamp
  }

  /** Nothing more will come. */
  get failed(): boolean {
    return this.#hasFailed
  }

  /** True when `frame` now covers the media time, or is the film's last. Requests run in order. */
  frameAt(time: number): Promise<boolean> {
    const request = this.#last.then(() => this.#decodeWithFallback(time))
    this.#last = request
    return request
  }

  destroy(): void {
    this.#isDestroyed = true
    this.#fail()
    this.#input.dispose()
  }

  async #decodeWithFallback(time: number): Promise<boolean> {
    const { times, rounding } = this.#index
    const target = sampleIndexAt(times, Math.max(0, time), rounding)
    let hasRestarted = false
    while (!this.#hasFailed) {
      const nearest = nearestWholeFrame(target, this.#damaged, times.length)
      if (nearest < 0) break
      try {
        return await this.#decodeToward(nearest)
      } catch {
        if (this.#isDestroyed) return false
        if (this.#turned >= 0) {
          // Frames before the wanted one may be damaged, which were only read to be kept.
          this.#forgetPassed()
          this.#endStream()
          continue
        }
        if (hasRestarted) await this.#findDamage(nearest).catch(() => this.#fail())
        // The decoder had read on into what is damaged, or another one can do it.
        hasRestarted = true
        this.#acceleration = 'no-preference'
        this.#endStream()
      }
    }
    this.#fail()
    return false
  }

  /** Decoding breaks off on the way to a frame. All from there to the next keyframe is lost. */
  async #findDamage(target: number) {
    const { EncodedPacketSink } = await import('mediabunny')
    const packets = new EncodedPacketSink(this.#track)
    const { stored } = this.#index
    const options = { verifyKeyPackets: true }
    const key = await packets.getKeyPacket(stored[target]!, options)
    const nextKey = await (key ? packets.getNextKeyPacket(key, options) : packets.getFirstKeyPacket(options))
    let first = key ? this.#indexOf(key) : 0
    const stream = await this.#restart(stored[first]!)
    try {
      while (first < target) {
        const next = await withTimeout(stream.next(), STALL_MS)
        if (!next?.value) break
        first = this.#indexOf(next.value) + 1
        next.value.close()
      }
    } catch {
      // Here it is.
    }
    const end = nextKey ? this.#indexOf(nextKey) : stored.length
    for (let index = Math.min(first, target); index < end; index++) this.#damaged.add(index)
  }

  async #decodeToward(target: number): Promise<boolean> {
    const { stored } = this.#index
    if (target === this.#shown || (this.#end >= 0 && target >= this.#end && this.#shown >= this.#end)) return true
    const known = this.#passed.get(target)
    if (known) return this.#show(known)
    if (target < this.#shown) this.#turned = Math.max(this.#turned, this.#shown)
    const first = target <= this.#turned ? Math.max(0, target - this.#passed.room + 1) : target
    const start = stored[first]!
    const isNear =
      this.#reached >= 0 && target > this.#reached && stored[target]! - stored[this.#reached]! < FORWARD_SECONDS
    let stream = (isNear && this.#stream) || (await this.#restart(start))
    let hasStalled = false
    while (true) {
      const next = await withTimeout(stream.next(), STALL_MS)
      if (this.#isDestroyed) {
        next?.value?.close()
        return false
      }
      if (!next) {
        if (hasStalled) throw new Error('The video decoder stalled.')
        hasStalled = true
        stream = await this.#restart(start)
      } else if (next.done) {
        // A frame from further back may be shown.
        if (this.#reached !== this.#shown) await this.#decodeToward(this.#reached)
        this.#end = this.#shown
        return this.#shown >= 0
      } else {
        const index = this.#indexOf(next.value)
        this.#reached = index
        if (index > this.#turned + this.#passed.room) this.#forgetPassed()
        else if (index >= first && index <= this.#turned) await this.#passed.keep(index, next.value)
        if (index >= target) return this.#show(next.value)
        next.value.close()
      }
    }
  }

  #indexOf({ timestamp }: { timestamp: number }): number {
    return lastIndexAtOrBefore(this.#index.stored, timestamp + 5e-7)
  }

  /** Begins with the keyframe: as long as frames come, a long way from there isn't taken for a stalled decoder. */
  async #restart(time: number) {
    this.#endStream()
    const { EncodedPacketSink, VideoSampleSink } = await import('mediabunny')
    const key = await new EncodedPacketSink(this.#track).getKeyPacket(time, { verifyKeyPackets: true })
    const sink: VideoSampleSink = new VideoSampleSink(this.#track, { hardwareAcceleration: this.#acceleration })
    this.#stream = sink.samples(key?.timestamp ?? time)
    return this.#stream
  }

  #endStream() {
    this.#stream?.return().catch(() => {})
    this.#stream = null
    this.#shown = -1
    this.#end = -1
    this.#reached = -1
  }

  #forgetPassed() {
    this.#passed.clear()
    this.#turned = -1
  }

  /** Answers false when the reader was destroyed meanwhile. */
  async #show(decoded: VideoSample): Promise<boolean> {
    const sample = await inTrueColors(decoded)
    if (this.#isDestroyed) sample.close()
    else this.#latch(sample)
    return !this.#isDestroyed
  }

  #latch(sample: VideoSample) {
    this.#releaseFrame()
    this.#sample = sample
    this.#frame = isStoredAsSeen(sample) ? sample.toVideoFrame() : (turnHdrFrame(sample) ?? drawUpright(sample))
    this.#shown = this.#indexOf(sample)
    this.#frameStamp = nextFrameStamp()
  }

  #releaseFrame() {
    if (this.#frame && 'close' in this.#frame) this.#frame.close()
    this.#frame = null
    this.#sample?.close()
    this.#sample = null
  }

  #fail() {
    this.#hasFailed = true
    this.#endStream()
    this.#forgetPassed()
    this.#releaseFrame()
  }
}

/** The decoder would take all films that don't say how their colours are stored for HD. */
async function withKnownColors(track: InputVideoTrack): Promise<InputVideoTrack> {
  const config = await track.getDecoderConfig()
  const matrix = usualMatrix(track.displayWidth, track.displayHeight)
  if (!config || matrix === 'bt709' || config.colorSpace?.matrix) return track
  const known = { ...config, colorSpace: { ...config.colorSpace, matrix } }
  return Object.create(track, { getDecoderConfig: { value: async () => known } }) as InputVideoTrack
}

async function supportedAcceleration(track: InputVideoTrack): Promise<Acceleration> {
  const config = await track.getDecoderConfig()
  if (!config) return 'no-preference'
  const { supported } = await VideoDecoder.isConfigSupported({ ...config, hardwareAcceleration: 'prefer-hardware' })
  return supported ? 'prefer-hardware' : 'no-preference'
}

/** Phones store their pictures lying, and anamorphic films squeezed. */
function isStoredAsSeen({ rotation, flip, visibleRect, displayWidth, displayHeight }: VideoSample): boolean {
  return rotation === 0 && !flip && visibleRect.width === displayWidth && visibleRect.height === displayHeight
}

function turnHdrFrame(sample: VideoSample): VideoFrame | null {
  if (!isHdrFrame(sample)) return null
  const stored = sample.toVideoFrame()
  const turned = turnedFrame(stored, sample)
  stored.close()
  return turned
}

function drawUpright(sample: VideoSample): OffscreenCanvas {
  const canvas = new OffscreenCanvas(sample.displayWidth, sample.displayHeight)
  sample.draw(canvas.getContext('2d')!, 0, 0)
  return canvas
}

/**
 * Null when nothing comes in time. The time is counted in steps: while this thread is busy itself it can't hear of a
 * frame, so that doesn't count.
 */
async function withTimeout<Result>(promise: Promise<Result>, delayMs: number): Promise<Result | null> {
  let timer: ReturnType<typeof setTimeout>
  const late = new Promise<null>((resolve) => {
    const wait = (remaining: number) => {
      const next = () => (remaining > TIMEOUT_STEP_MS ? wait(remaining - TIMEOUT_STEP_MS) : resolve(null))
      timer = setTimeout(next, TIMEOUT_STEP_MS)
    }
    wait(delayMs)
  })
  return Promise.race([promise, late]).finally(() => clearTimeout(timer))
}
