import type { FlattenedPsd } from './flatten-psd.worker.ts'

const MAX_BYTES = 512 * 1024 * 1024
const TYPES = ['image/vnd.adobe.photoshop', 'image/x-photoshop', 'application/x-photoshop']

export const isPsdFile = ({ name, type }: { name: string; type: string }): boolean =>
  /\.psd$/i.test(name) || TYPES.includes(type)

/** The whole document as one picture, as it was saved. Fails with a sentence for the user. */
export async function flattenPsd(file: File): Promise<File> {
  if (file.size > MAX_BYTES) throw new Error('PSD import supports files up to 512 MB.')
  const worker = new Worker(new URL('./flatten-psd.worker.ts', import.meta.url), { type: 'module' })
  try {
    const answer = await new Promise<FlattenedPsd>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<FlattenedPsd>) => resolve(data)
      worker.onerror = () => reject(new Error('The Photoshop import worker could not start.'))
      worker.postMessage(file)
    })
    if ('error' in answer) throw new Error(answer.error)
    return new File([answer.picture], file.name.replace(/\.psd$/i, '.png'), { type: 'image/png' })
  } finally {
    worker.terminate()
  }
}
