import type { DrawableSource } from '../../render/compositor/engine/video-source-types.ts'
import { DemuxedFrameReader, type ProbedVideo } from './demuxed-frame-reader.ts'
import { middleOfFrame, sampleIndexAt } from './frame-grid.ts'
import { nextFrameStamp } from './frame-stamp.ts'

const FIRST_DATA_MS = 3000
const SEEK_MS = 1500
const SAME_POSITION = 1 / 240
/** Without an index the player is sent this far into a frame, past what its file may have rounded. */
const INTO_FRAME = 0.002

/** A film that the browser can play. Exact frames come from its demuxed packets where that works. */
export class VideoEntry {
  readonly #url: string
  readonly #video = document.createElement('video')
  #isReady = false
  /** Null when the browser doesn't tell when it shows another frame. */
  #elementStamp: number | null = null
  #reader: DemuxedFrameReader | null = null
  #isReaderActive = false
  #probe: Promise<void> | null = null
  #probed: ProbedVideo | null = null
  #isUnplayable = false

  /** `onUnplayable` is called when the browser can't show the film. */
  constructor(url: string, onUnplayable: () => void) {
    this.#url = url
    const video = this.#video
    video.muted = true
    video.playsInline = true
    video.crossOrigin = 'anonymous'
    video.preload = 'auto'
    const giveUp = () => {
      this.#isUnplayable = true
      onUnplayable()
    }
    const loaded = () => {
      // The player goes on with the sound of a film whose pictures it can't decode.
      if (video.videoWidth === 0) giveUp()
      this.#isReady = true
      this.#countFrame()
    }
    video.addEventListener('loadeddata', loaded, { once: true })
    video.addEventListener('error', giveUp, { once: true })
    if ('requestVideoFrameCallback' in video) {
      this.#elementStamp = nextFrameStamp()
      const presented = () => {
        this.#countFrame()
        video.requestVideoFrameCallback(presented)
      }
      video.requestVideoFrameCallback(presented)
    }
    video.src = url
    video.load()
  }

  get drawable(): DrawableSource | null {
    const frame = this.#isReaderActive ? this.#reader?.frame : null
    if (frame) return frame
    const hasPicture = this.#video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA || this.#video.seeking
    return this.#isReady && !this.#isUnplayable && hasPicture ? this.#video : null
  }

  get frameStamp(): number | null {
    return this.#isReaderActive && this.#reader ? this.#reader.frameStamp : this.#elementStamp
  }

  /** Whether another try can give a frame, or a better one: until the index was read, the player only seeks nearby. */
  get isLoading(): boolean {
    if (!this.#probed) return true
    return !this.#isReaderActive && !this.#isUnplayable && (!this.drawable || this.#video.seeking)
  }

  /** The frame that covers a time; null when there is none yet. An exact one may take longer. */
  async frameAt(time: number, isExact = false): Promise<DrawableSource | null> {
    this.#probe ??= this.#readIndex(isExact)
    if (isExact) await this.#probe
    if (isExact && this.#probed?.isTooLarge) await (this.#probe = this.#readIndex(true))
    const decoded = await this.#readFrame(time)
    if (decoded) return decoded
    const played = await this.#seekElement(this.#playerTime(time))
    // Some films that the player refuses can be decoded, once their index was read.
    if (!played) await this.#probe
    // With an index that came meanwhile this answer is the last, and the player's first picture may still be blank.
    return (await this.#readFrame(time)) ?? played
  }

  destroy(): void {
    this.#video.removeAttribute('src')
    this.#video.load()
    this.#dropReader()
    // One that is still being made is dropped when it comes.
    this.#probe?.then(() => this.#dropReader()).catch(() => {})
  }

  async #readIndex(isAnySize: boolean) {
    this.#probed = await DemuxedFrameReader.probe(this.#url, isAnySize)
    this.#reader = this.#probed.reader
  }

  #playerTime(time: number): number {
    const { index, start = 0 } = this.#probed ?? {}
    if (!index) return start + time + INTO_FRAME
    return middleOfFrame(index.stored, sampleIndexAt(index.times, time, index.rounding))
  }

  async #readFrame(time: number): Promise<DrawableSource | null> {
    const reader = this.#reader
    if (!reader) return null
    if (!reader.failed && (await reader.frameAt(time)) && reader.frame) {
      this.#isReaderActive = true
      return reader.frame
    }
    this.#dropReader()
    return null
  }

  #dropReader() {
    this.#reader?.destroy()
    this.#reader = null
    this.#isReaderActive = false
  }

  async #seekElement(time: number): Promise<DrawableSource | null> {
    const video = this.#video
    if (this.#isUnplayable) return null
    if (!this.#isReady) {
      if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) {
        await eventOrTimeout(video, 'loadeddata', FIRST_DATA_MS)
      }
      this.#isReady = video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA
      if (!this.#isReady || this.#isUnplayable) return null
    }
    const end = Number.isFinite(video.duration) ? video.duration : time
    const target = Math.max(0, Math.min(time, end - 0.001))
    if (Math.abs(video.currentTime - target) <= SAME_POSITION) return video
    video.currentTime = target
    await eventOrTimeout(video, 'seeked', SEEK_MS)
    this.#countFrame()
    return this.#isUnplayable ? null : video
  }

  #countFrame() {
    if (this.#elementStamp !== null) this.#elementStamp = nextFrameStamp()
  }
}

function eventOrTimeout(element: HTMLVideoElement, event: string, delayMs: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      element.removeEventListener(event, end)
      element.removeEventListener('error', end)
      resolve()
    }
    const timer = setTimeout(end, delayMs)
    element.addEventListener(event, end)
    element.addEventListener('error', end)
  })
}
