import type { AudioSample, InputAudioTrack } from 'mediabunny'
import { mediaStartOf, readContainer } from './media-container.ts'

/** All channels of a sound as one. */
export interface DecodedSound {
  pcm: Float32Array
  sampleRate: number
}

/** Decodes the sound of a medium part by part, so that a long film is never in memory as a whole. */
export function decodeSound(url: string, onProgress?: (progress: number) => void): Promise<DecodedSound> {
  return readContainer(url, async (input) => {
    const track = await input.getPrimaryAudioTrack()
    if (!track) throw new Error('This file has no sound.')
    if (!(await track.canDecode())) throw new Error('The sound of this file cannot be decoded.')
    return decodeTrack(track, await mediaStartOf(input), onProgress)
  })
}

async function decodeTrack(
  track: InputAudioTrack,
  mediaStart: number,
  onProgress: ((progress: number) => void) | undefined,
): Promise<DecodedSound> {
  const { AudioSampleSink } = await import('mediabunny')
  const duration = (await track.computeDuration()) - mediaStart
  let sound: MonoSound | null = null
  for await (const sample of new AudioSampleSink(track).samples()) {
    try {
      sound ??= new MonoSound(sample.sampleRate, duration)
      const time = sample.timestamp - mediaStart
      sound.add(sample, time)
      onProgress?.(duration > 0 ? time / duration : 0)
    } finally {
      sample.close()
    }
  }
  if (!sound) throw new Error('This file has no sound.')
  return { pcm: sound.finish(), sampleRate: sound.sampleRate }
}

/** Gathers samples at their times; gaps between them stay silent. */
class MonoSound {
  readonly sampleRate: number
  #pcm: Float32Array
  #length = 0
  #channel = new Float32Array(0)

  constructor(sampleRate: number, duration: number) {
    this.sampleRate = sampleRate
    this.#pcm = new Float32Array(Math.ceil(Math.max(0, duration) * sampleRate) + sampleRate)
  }

  add(sample: AudioSample, time: number): void {
    const { numberOfFrames: frames, numberOfChannels: channels } = sample
    const start = Math.round(time * this.sampleRate)
    this.#reserve(start + frames)
    if (this.#channel.length < frames) this.#channel = new Float32Array(frames)
    // What lies before the start of the medium is never heard.
    const skipped = Math.min(frames, Math.max(0, -start))
    for (let planeIndex = 0; planeIndex < channels; planeIndex++) {
      sample.copyTo(this.#channel, { planeIndex, format: 'f32-planar' })
      for (let i = skipped; i < frames; i++) this.#pcm[start + i]! += this.#channel[i]! / channels
    }
    this.#length = Math.max(this.#length, start + frames)
  }

  #reserve(length: number): void {
    if (length <= this.#pcm.length) return
    const larger = new Float32Array(Math.ceil(length * 1.5))
    larger.set(this.#pcm)
    this.#pcm = larger
  }

  finish(): Float32Array {
    return this.#pcm.slice(0, this.#length)
  }
}
