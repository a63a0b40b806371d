/*
 * Runs a PSD import off the main thread and turns the worker's messages into one promise. The
 * file's size is checked before its bytes are loaded, the bytes are handed over, and progress
 * messages are passed on until a document or an error settles the promise. Flattening is the same
 * run in another mode, with the composite wrapped as a PNG file.
 */
import { checkPsdFileSize } from './psd-limits.ts'
import type { PsdImportDocument, PsdImportMode, PsdImportRequest, PsdWorkerMessage } from './psd-types.ts'

const TYPES = ['image/vnd.adobe.photoshop', 'image/x-photoshop', 'application/x-photoshop']

export const isPsdFile = ({ name, type }: { name: string; type: string }): boolean =>
  /\.psd$/i.test(name) || TYPES.includes(type.toLowerCase())

/** Reads the document in a worker of its own. Fails with a sentence for the user. */
export async function runPsdWorker(
  file: File,
  mode: PsdImportMode,
  onProgress?: (progress: number) => void,
): Promise<PsdImportDocument> {
  checkPsdFileSize(file.size)
  const bytes = await file.arrayBuffer()
  const worker = new Worker(new URL('./psd.worker.ts', import.meta.url), { type: 'module' })
  try {
    // The await matters: without it the finally block would terminate the worker before it could
    // answer.
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<PsdWorkerMessage>) => {
        if ('progress' in data) onProgress?.(data.progress)
        else if ('document' in data) resolve(data.document)
        else reject(new Error(data.error || 'The Photoshop document could not be decoded.'))
      }
      worker.onerror = (event) => {
        event.preventDefault()
        reject(new Error(event.message || 'The Photoshop import worker could not start.'))
      }
      worker.onmessageerror = () => reject(new Error('The Photoshop import worker returned unreadable data.'))
      // The buffer is transferred, not copied, so it can't be used on this side afterwards. The
      // handlers are set before this call.
      worker.postMessage({ bytes, name: file.name, mode } satisfies PsdImportRequest, [bytes])
    })
  } finally {
    worker.terminate()
  }
}

/** The whole document as one picture, as it was saved. */
export async function flattenPsd(file: File, onProgress?: (progress: number) => void): Promise<File> {
  const { name, composite } = await runPsdWorker(file, 'flattened', onProgress)
  if (!composite) throw new Error('This PSD has no saved composite image to flatten.')
  return new File([composite.blob], `${name}.png`, { type: 'image/png' })
}
