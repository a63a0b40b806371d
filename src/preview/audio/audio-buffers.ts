/*
 * Decodes a medium's sound into one buffer, a second at a time with a pause for other tasks
 * between, and tells how much memory sound takes before and after decoding.
 */
import { nextTask } from '../../base/cooperative-tasks.ts'
import { SOUND_RATE, SoundReader } from './sound-reader.ts'

/**
 * Counts two channels of 4-byte samples.
 */
export const estimateDecodedBytes = (seconds: number): number => SOUND_RATE * Math.max(0, seconds) * 8
export const audioBufferBytes = ({ length, numberOfChannels }: AudioBuffer): number => length * numberOfChannels * 4

/** The sound of a medium, whole or in part; null when it has none that can be decoded. */
export async function decodeAudioUrl(
  url: string,
  part?: { start: number; seconds: number },
): Promise<AudioBuffer | null> {
  const reader = await SoundReader.open(url)
  if (!reader) return null
  try {
    const { numberOfChannels, duration } = reader
    const { start, seconds } = part ?? { start: 0, seconds: duration }
    // An AudioBuffer can't have a length of zero.
    const length = Math.max(1, Math.ceil(seconds * SOUND_RATE))
    const buffer = new AudioBuffer({ length, numberOfChannels, sampleRate: SOUND_RATE })
    const channels = Array.from({ length: numberOfChannels }, (_, channel) => buffer.getChannelData(channel))
    for (let from = 0; from < length; from += SOUND_RATE) {
      // These views share the buffer's memory, so nothing is copied afterwards. The last is cut at
      // the buffer's end: 1.5 seconds give a whole and a half one.
      const second = channels.map((samples) => samples.subarray(from, from + SOUND_RATE))
      await reader.read(start + from / SOUND_RATE, 1, second)
      await nextTask()
    }
    return buffer
  } finally {
    reader.close()
  }
}
