import type { AudioSample, AudioSampleSink } from 'mediabunny'
import { sizeOfUrl } from '../../media/frames/sample-bytes.ts'
import { mediaStartOf, openContainer } from '../../sound/media-container.ts'
import { withAllChannelsHeard } from './downmix.ts'

/** Of everything that is heard, in samples a second. */
export const SOUND_RATE = 48_000

/** Decoded samples, and the one of the medium with which they begin. The next block overwrites them. */
export interface SoundBlock {
  start: number
  channels: readonly Float32Array[]
}

/** The sound of a medium, decoded as it is asked for. */
export interface SoundTrack {
  sampleRate: number
  numberOfChannels: number
  /** In seconds. */
  duration: number
  /** In their order, from a time on. */
  blocksFrom: (time: number) => AsyncGenerator<SoundBlock, void>
  close: () => void
}

/** The browser's own decoder wants files as a whole. */
const WHOLE_FILE_BYTES = 64 * 1024 * 1024

/** In bytes. More would pile up behind what is read, and hold up the thread when it is handed over. */
const MOST_AT_ONCE = 512 * 1024

/** Instead of all that follows. */
function fetchPart(address: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const headers = new Headers(init?.headers)
  const [, start] = /^bytes=(\d+)-$/.exec(headers.get('Range') ?? '') ?? []
  if (start) headers.set('Range', `bytes=${start}-${Number(start) + MOST_AT_ONCE - 1}`)
  return fetch(address, { ...init, headers })
}

/** Null when there is no sound, or none that can be decoded. */
export async function openSoundTrack(url: string): Promise<SoundTrack | null> {
  try {
    return await openInParts(url)
  } catch {
    const isSmall = (await sizeOfUrl(url).catch(() => Infinity)) <= WHOLE_FILE_BYTES
    return isSmall ? openAsWhole(url).catch(() => null) : null
  }
}

/** Of films and long recordings, only the sound that is needed is read. */
async function openInParts(url: string): Promise<SoundTrack | null> {
  const { AudioSampleSink } = await import('mediabunny')
  const input = await openContainer(url, { fetchFn: fetchPart })
  const close = () => input.dispose()
  try {
    const track = await input.getPrimaryAudioTrack()
    if (!track) {
      // The browser knows a few codings more, of which no track is found.
      if (!(await input.getPrimaryVideoTrack())) throw new Error('No track is known.')
      close()
      return null
    }
    const mediaStart = await mediaStartOf(input)
    const sink = new AudioSampleSink(track)
    async function* blocksFrom(time: number) {
      const memory: Float32Array[] = []
      for await (const sample of sink.samples(mediaStart + time)) {
        const start = Math.round((sample.timestamp - mediaStart) * sample.sampleRate)
        yield { start, channels: withAllChannelsHeard(channelsOf(sample, memory)) }
      }
    }
    const duration = (await track.computeDuration()) - mediaStart
    return { ...(await decodedFormat(sink)), duration, blocksFrom, close }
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

/** Decoders may give another rate and other channels than the file speaks of. */
async function decodedFormat(sink: AudioSampleSink) {
  for await (const sample of sink.samples()) {
    const { sampleRate } = sample
    return { sampleRate, numberOfChannels: withAllChannelsHeard(channelsOf(sample, [])).length }
  }
  throw new Error('This sound is empty.')
}

async function openAsWhole(url: string): Promise<SoundTrack> {
  const bytes = await (await fetch(url)).arrayBuffer()
  const buffer = await new OfflineAudioContext(1, 1, SOUND_RATE).decodeAudioData(bytes)
  const { sampleRate, duration } = buffer
  const channels = withAllChannelsHeard(
    Array.from({ length: buffer.numberOfChannels }, (_, channel) => buffer.getChannelData(channel)),
  )
  async function* blocksFrom(time: number) {
    for (let start = Math.floor(time * sampleRate); start < buffer.length; start += sampleRate) {
      yield { start, channels: channels.map((samples) => samples.subarray(start, start + sampleRate)) }
    }
  }
  return { sampleRate, numberOfChannels: channels.length, duration, blocksFrom, close: () => {} }
}
