import type { AudioSample, UrlSourceOptions } from 'mediabunny'
import { withAllChannelsHeard } from './downmix.ts'
import { mediaStartOf, openContainer } from './media-container.ts'

/** Decoded samples, and the one of the medium with which they begin. The next block overwrites them. */
export interface SoundBlock {
  start: number
  sampleRate: number
  channels: readonly Float32Array[]
}

/** The sound of a medium, decoded as it is asked for. */
export interface SoundTrack {
  sampleRate: number
  numberOfChannels: number
  /** In seconds. */
  duration: number
  /** In their order, from a time on. Damaged places are left out. */
  blocksFrom: (time: number) => AsyncGenerator<SoundBlock, void>
  close: () => void
}

/** Behind a damaged place decoding goes on; the step grows until it does. */
const SKIPPED_SECONDS = 0.25

/** Of films and long recordings, only the sound that is needed is read. */
export async function openSoundTrack(url: string, options?: UrlSourceOptions): Promise<SoundTrack> {
  const { AudioSampleSink } = await import('mediabunny')
  const input = await openContainer(url, options)
  const close = () => input.dispose()
  try {
    const track = await input.getPrimaryAudioTrack()
    if (!track) throw new Error('This file has no sound.')
    const mediaStart = await mediaStartOf(input)
    const duration = (await track.computeDuration()) - mediaStart
    const sink = new AudioSampleSink(track)
    async function* blocksFrom(from: number) {
      const memory: Float32Array[] = []
      let [time, skipped] = [from, SKIPPED_SECONDS]
      do {
        try {
          for await (const sample of sink.samples(mediaStart + time)) {
            const { sampleRate, timestamp, duration: length } = sample
            const start = Math.round((timestamp - mediaStart) * sampleRate)
            yield { start, sampleRate, channels: withAllChannelsHeard(channelsOf(sample, memory)) }
            time = timestamp - mediaStart + length
            skipped = SKIPPED_SECONDS
          }
          return
        } catch {
          time += skipped
          skipped *= 2
        }
      } while (time < duration)
    }
    // Decoders may give another rate and other channels than the file speaks of.
    for await (const { sampleRate, channels } of blocksFrom(0)) {
      return { sampleRate, numberOfChannels: channels.length, duration, blocksFrom, close }
    }
    throw new Error('This sound cannot be decoded.')
  } catch (error) {
    close()
    throw error
  }
}

function channelsOf(sample: AudioSample, memory: Float32Array[]): Float32Array[] {
  const { numberOfChannels, numberOfFrames: length } = sample
  const channels = Array.from({ length: numberOfChannels }, (_, planeIndex) => {
    if ((memory[planeIndex]?.length ?? 0) < length) memory[planeIndex] = new Float32Array(length)
    const samples = memory[planeIndex]!.subarray(0, length)
    sample.copyTo(samples, { planeIndex, format: 'f32-planar' })
    return samples
  })
  sample.close()
  return channels
}
