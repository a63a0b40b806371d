import type { Input } from 'mediabunny'
import { sizeOfUrl } from '../../media/frames/sample-bytes.ts'
import { mediaStartOf, readContainer } from '../../render/containers/media-container.ts'
import { withAllChannelsHeard } from './downmix.ts'

/** Files above this are read part by part. */
const WHOLE_FILE_BYTES = 64 * 1024 * 1024

export const estimateDecodedBytes = (seconds: number): number => 48_000 * Math.max(0, seconds) * 8
export const audioBufferBytes = ({ length, numberOfChannels }: AudioBuffer): number => length * numberOfChannels * 4

/**
 * The whole sound of a medium, or null when it has none that can be decoded. Of films and large files only the sound
 * is read.
 */
export async function decodeAudioUrl(url: string, isVideo = false): Promise<AudioBuffer | null> {
  const size = await sizeOfUrl(url).catch(() => 0)
  const ways = [decodeWholeFile, decodeWithDemuxer]
  if (isVideo || size > WHOLE_FILE_BYTES) ways.reverse()
  for (const decode of ways) {
    const buffer = await decode(url).catch(() => null)
    if (buffer) return withAllChannelsHeard(buffer)
  }
  return null
}

async function decodeWholeFile(url: string): Promise<AudioBuffer | null> {
  const bytes = await (await fetch(url)).arrayBuffer()
  return new OfflineAudioContext(1, 1, 48_000).decodeAudioData(bytes)
}

const decodeWithDemuxer = (url: string) => readContainer(url, decodeSoundTrack)

async function decodeSoundTrack(input: Input): Promise<AudioBuffer | null> {
  const { AudioBufferSink } = await import('mediabunny')
  const track = await input.getPrimaryAudioTrack()
  if (!track) return null
  const blocks = []
  for await (const block of new AudioBufferSink(track).buffers()) blocks.push(block)
  const [first, last] = [blocks[0], blocks.at(-1)]
  if (!first || !last) return null
  const mediaStart = await mediaStartOf(input)
  const { sampleRate, numberOfChannels } = first.buffer
  const length = Math.max(1, Math.ceil((last.timestamp + last.duration - mediaStart) * sampleRate))
  const whole = new AudioBuffer({ length, sampleRate, numberOfChannels })
  for (const { buffer, timestamp } of blocks) {
    const start = Math.round((timestamp - mediaStart) * sampleRate)
    for (let channel = 0; channel < numberOfChannels; channel++) {
      const samples = buffer.getChannelData(Math.min(channel, buffer.numberOfChannels - 1))
      // What lies before the start of the medium is never heard.
      whole.copyToChannel(samples.subarray(Math.max(0, -start)), channel, Math.max(0, start))
    }
  }
  return whole
}

export function reverseAudioBuffer(buffer: AudioBuffer): AudioBuffer {
  const { length, sampleRate, numberOfChannels } = buffer
  const reversed = new AudioBuffer({ length, sampleRate, numberOfChannels })
  for (let channel = 0; channel < numberOfChannels; channel++) {
    reversed.copyToChannel(Float32Array.from(buffer.getChannelData(channel)).reverse(), channel)
  }
  return reversed
}
