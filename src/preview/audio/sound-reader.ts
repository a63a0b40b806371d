import { sizeOfUrl } from '../../media/frames/sample-bytes.ts'
import { withAllChannelsHeard } from '../../sound/downmix.ts'
import { openSoundTrack, type SoundBlock, type SoundTrack } from '../../sound/sound-tracks.ts'
import { resample, resamplingReach } from './sinc-resampling.ts'

/** Of everything that is heard, in samples a second. */
export const SOUND_RATE = 48_000

/** Sound may play backwards, or again and again: what was decoded stays at hand for so long. */
const KEPT_SECONDS = 5

/** In bytes. More would pile up behind what is read, and hold up the thread when it is handed over. */
const MOST_AT_ONCE = 512 * 1024

/** The browser's own decoder wants files as a whole. */
const WHOLE_FILE_BYTES = 64 * 1024 * 1024

/** Reads the sound of a medium at any place, speed and direction. Whoever opens it closes it. */
export class SoundReader {
  readonly #track: SoundTrack
  /** The channels of the medium from sample `#start` on, as far as they were decoded, and empty behind that. */
  #window: Float32Array[]
  #start = Infinity
  #coming: AsyncGenerator<SoundBlock, void>
  /** The first block that isn't in the window; null behind the last one. */
  #next: SoundBlock | null = null

  private constructor(track: SoundTrack) {
    this.#track = track
    this.#window = Array.from({ length: track.numberOfChannels }, () => new Float32Array(0))
    this.#coming = track.blocksFrom(0)
  }

  /** Null when the medium has no sound that can be decoded. */
  static async open(url: string): Promise<SoundReader | null> {
    const track = await openSoundTrack(url, { fetchFn: fetchPart })
      .catch(() => openAsWhole(url))
      .catch(() => null)
    return track && new SoundReader(track)
  }

  get duration(): number {
    return this.#track.duration
  }

  get numberOfChannels(): number {
    return this.#track.numberOfChannels
  }

  /** Fills the channels with what is heard from a time of the medium on. Where it has nothing, there is silence. */
  async read(time: number, speed: number, channels: readonly Float32Array[]): Promise<void> {
    const { sampleRate } = this.#track
    const step = (speed * sampleRate) / SOUND_RATE
    const position = time * sampleRate
    const last = position + step * (channels[0]?.length ?? 0)
    const first = Math.floor(Math.min(position, last)) - resamplingReach(step)
    const end = Math.ceil(Math.max(position, last)) + resamplingReach(step)
    await this.#decode(first, end)
    for (const [channel, target] of channels.entries()) {
      resample(this.#window[channel]!, position - this.#start, step, target)
    }
  }

  close(): void {
    this.#coming.return().catch(() => {})
    this.#track.close()
  }

  async #decode(first: number, end: number) {
    const { sampleRate, blocksFrom } = this.#track
    const kept = KEPT_SECONDS * sampleRate
    if (first < this.#start || first > (this.#next?.start ?? Infinity) + kept) {
      for (const samples of this.#window) samples.fill(0)
      this.#start = first - kept
      this.#coming.return().catch(() => {})
      this.#coming = blocksFrom(Math.max(0, this.#start) / sampleRate)
      this.#next = (await this.#coming.next()).value ?? null
    }
    this.#makeRoom(first - kept, end)
    while (this.#next && this.#next.start < end) {
      this.#makeRoom(first - kept, this.#next.start + this.#next.channels[0]!.length)
      this.#add(this.#next)
      this.#next = (await this.#coming.next()).value ?? null
    }
  }

  #add({ start, channels }: SoundBlock) {
    const at = start - this.#start
    // What lies before the start of the medium is never heard.
    const skipped = Math.max(0, -at, -start)
    for (const [channel, window] of this.#window.entries()) {
      const samples = channels[Math.min(channel, channels.length - 1)]!
      if (skipped < samples.length) window.set(samples.subarray(skipped), at + skipped)
    }
  }

  /** Lets the window reach up to a sample. For that it forgets what lies before another one. */
  #makeRoom(from: number, end: number) {
    if (end <= this.#start + this.#window[0]!.length) return
    const forgotten = Math.max(0, from - this.#start)
    this.#start += forgotten
    const length = end - this.#start
    this.#window = this.#window.map((samples) => {
      if (length <= samples.length)
        return samples.copyWithin(0, forgotten).fill(0, Math.max(0, samples.length - forgotten))
      const larger = new Float32Array(2 * length)
      larger.set(samples.subarray(forgotten))
      return larger
    })
  }
}

/** Instead of all that follows. */
function fetchPart(address: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const headers = new Headers(init?.headers)
  const [, start] = /^bytes=(\d+)-$/.exec(headers.get('Range') ?? '') ?? []
  if (start) headers.set('Range', `bytes=${start}-${Number(start) + MOST_AT_ONCE - 1}`)
  return fetch(address, { ...init, headers })
}

async function openAsWhole(url: string): Promise<SoundTrack> {
  if ((await sizeOfUrl(url)) > WHOLE_FILE_BYTES) throw new Error('This file is too large to be decoded as a whole.')
  const bytes = await (await fetch(url)).arrayBuffer()
  const buffer = await new OfflineAudioContext(1, 1, SOUND_RATE).decodeAudioData(bytes)
  const { sampleRate, duration } = buffer
  const channels = withAllChannelsHeard(
    Array.from({ length: buffer.numberOfChannels }, (_, channel) => buffer.getChannelData(channel)),
  )
  async function* blocksFrom(time: number) {
    for (let start = Math.floor(time * sampleRate); start < buffer.length; start += sampleRate) {
      yield { start, sampleRate, channels: channels.map((samples) => samples.subarray(start, start + sampleRate)) }
    }
  }
  return { sampleRate, numberOfChannels: channels.length, duration, blocksFrom, close: () => {} }
}
