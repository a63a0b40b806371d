import { nextTask } from '../../base/cooperative-tasks.ts'
import { SoundReader } from './sound-reader.ts'
import { SOUND_RATE } from './sound-tracks.ts'

export const estimateDecodedBytes = (seconds: number): number => SOUND_RATE * Math.max(0, seconds) * 8
export const audioBufferBytes = ({ length, numberOfChannels }: AudioBuffer): number => length * numberOfChannels * 4

/** The whole sound of a medium, or null when it has none that can be decoded. */
export async function decodeAudioUrl(url: string): Promise<AudioBuffer | null> {
  const reader = await SoundReader.open(url)
  if (!reader) return null
  try {
    const { numberOfChannels, duration } = reader
    const length = Math.max(1, Math.ceil(duration * SOUND_RATE))
    const whole = new AudioBuffer({ length, numberOfChannels, sampleRate: SOUND_RATE })
    const channels = Array.from({ length: numberOfChannels }, (_, channel) => whole.getChannelData(channel))
    for (let start = 0; start < length; start += SOUND_RATE) {
      const part = channels.map((samples) => samples.subarray(start, start + SOUND_RATE))
      await reader.read(start / SOUND_RATE, 1, part)
      await nextTask()
    }
    return whole
  } finally {
    reader.close()
  }
}

export function reverseAudioBuffer(buffer: AudioBuffer): AudioBuffer {
  const { length, sampleRate, numberOfChannels } = buffer
  const reversed = new AudioBuffer({ length, sampleRate, numberOfChannels })
  for (let channel = 0; channel < numberOfChannels; channel++) {
    reversed.copyToChannel(Float32Array.from(buffer.getChannelData(channel)).reverse(), channel)
  }
  return reversed
}
