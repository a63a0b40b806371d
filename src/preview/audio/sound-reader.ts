import { resample, resamplingReach } from './sinc-resampling.ts'
import { openSoundTrack, SOUND_RATE, type SoundBlock, type SoundTrack } from './sound-tracks.ts'

/** Sound may play backwards, or again and again: what was decoded stays at hand for so long. */
const KEPT_SECONDS = 5
/** Behind a damaged place decoding goes on; the step grows until it does. */
const SKIPPED_SECONDS = 0.25

/** Reads the sound of a medium at any place, speed and direction. Whoever opens it closes it. */
export class SoundReader {
  readonly #track: SoundTrack
  /** The channels of the medium from sample `#start` on. They are complete up to `#end`, and empty behind it. */
  #window: Float32Array[]
  #start = 0
  #end = 0
  #coming: AsyncGenerator<SoundBlock, void>
  #skipped = SKIPPED_SECONDS

  private constructor(track: SoundTrack) {
    this.#track = track
    this.#window = Array.from({ length: track.numberOfChannels }, () => new Float32Array(0))
    this.#coming = track.blocksFrom(0)
  }

  /** Null when the medium has no sound that can be decoded. */
  static async open(url: string): Promise<SoundReader | null> {
    const track = await openSoundTrack(url)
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
    const kept = KEPT_SECONDS * this.#track.sampleRate
    if (first < this.#start || first > this.#end + kept) {
      for (const samples of this.#window) samples.fill(0)
      this.#start = first - kept
      this.#continueFrom(Math.max(0, this.#start))
    }
    this.#makeRoom(first - kept, end)
    while (this.#end < end) {
      const block = await this.#nextBlock()
      if (!block) continue
      this.#makeRoom(first - kept, block.start + block.channels[0]!.length)
      this.#add(block)
    }
  }

  /** Null behind the last one, and where the medium is damaged. */
  async #nextBlock(): Promise<SoundBlock | null> {
    try {
      const { value: block } = await this.#coming.next()
      this.#skipped = SKIPPED_SECONDS
      if (!block) this.#end = Infinity
      return block ?? null
    } catch {
      this.#continueFrom(this.#end + this.#skipped * this.#track.sampleRate)
      this.#skipped *= 2
      return null
    }
  }

  #continueFrom(sample: number) {
    this.#coming.return().catch(() => {})
    this.#end = sample
    this.#coming = this.#track.blocksFrom(sample / this.#track.sampleRate)
  }

  #add({ start, channels }: SoundBlock) {
    const at = start - this.#start
    // What lies before the start of the medium is never heard.
    const skipped = Math.max(0, -at, -start)
    for (const [channel, window] of this.#window.entries()) {
      const samples = channels[Math.min(channel, channels.length - 1)]!
      if (skipped < samples.length) window.set(samples.subarray(skipped), at + skipped)
    }
    this.#end = Math.max(this.#end, start + channels[0]!.length)
  }

  /** Lets the window reach up to a sample. For that it forgets what lies before another one. */
  #makeRoom(from: number, end: number) {
    if (end <= this.#start + this.#window[0]!.length) return
    const forgotten = Math.max(0, from - this.#start)
    this.#start += forgotten
    const length = end - this.#start
    this.#window = this.#window.map((samples) => {
      if (length <= samples.length) return samples.copyWithin(0, forgotten).fill(0, samples.length - forgotten)
      const larger = new Float32Array(2 * length)
      larger.set(samples.subarray(forgotten))
      return larger
    })
  }
}
