import { errorMessage } from '../base/error-message.ts'
import { type DecodedSound, decodeSound } from './sound-decoding.ts'

export type DecodingReply = { progress: number } | { sound: DecodedSound } | { error: string }

const PROGRESS_STEP = 0.005

/** Decodes the one sound whose address it's sent. */
self.onmessage = async ({ data: url }: MessageEvent<string>) => {
  const reply = (message: DecodingReply, transferred: Transferable[] = []) =>
    self.postMessage(message, { transfer: transferred })
  let told = 0
  const tell = (progress: number) => {
    if (progress < told + PROGRESS_STEP) return
    told = progress
    reply({ progress })
  }
  try {
    const sound = await decodeSound(url, tell)
    reply({ sound }, [sound.pcm.buffer])
  } catch (error) {
    reply({ error: errorMessage(error) })
  }
}
