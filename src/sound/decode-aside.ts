import { type DecodedSound, decodeSound } from './sound-decoding.ts'
import type { DecodingReply } from './sound-decoding.worker.ts'

/** More would take the memory and the cores that the editor needs. */
const MAX_RUNNING = 2
let running = 0
const waiting: (() => void)[] = []

/** Decodes in a thread of its own: hours of sound take minutes, in which the page has to answer. */
export async function decodeSoundAside(url: string, onProgress?: (progress: number) => void): Promise<DecodedSound> {
  if (typeof Worker === 'undefined') return decodeSound(url, onProgress)
  if (running < MAX_RUNNING) running++
  else await new Promise<void>((resolve) => waiting.push(resolve))
  const worker = new Worker(new URL('./sound-decoding.worker.ts', import.meta.url), { type: 'module' })
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<DecodingReply>) => {
        if ('progress' in data) onProgress?.(data.progress)
        else if ('sound' in data) resolve(data.sound)
        else reject(new Error(data.error))
      }
      worker.onerror = () => reject(new Error('The sound could not be decoded.'))
      worker.postMessage(url)
    })
  } finally {
    worker.terminate()
    const next = waiting.shift()
    if (next) next()
    else running--
  }
}
