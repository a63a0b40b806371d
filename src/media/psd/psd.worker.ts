/*
 * Answers each import request with progress numbers that only rise, then with one document or one
 * error text. A full import that fails is tried again with basic layers only, and the reason
 * becomes the first warning of the result.
 */
import { initializeCanvas } from 'ag-psd'
import { importPsdDocument } from './psd-document.ts'
import { PsdFormatError } from './psd-limits.ts'
import type { PsdImportDocument, PsdImportRequest, PsdWorkerMessage } from './psd-types.ts'

initializeCanvas(
  () => {
    throw new Error('Pictures are read as pixels.')
  },
  (width, height) => new ImageData(width, height),
)

const post = (message: PsdWorkerMessage) => self.postMessage(message)
const textOf = (error: unknown) =>
  error instanceof Error ? error.message : 'The Photoshop document could not be read.'
let reached = 0

/** A second try doesn't take the bar back. */
function report(progress: number) {
  // If the first try got to 0.6, the second stays silent until it passes 0.6.
  if (progress > reached) post({ progress: (reached = progress) })
}

async function importOrSimplify(request: PsdImportRequest): Promise<PsdImportDocument> {
  try {
    return await importPsdDocument(request, report)
  } catch (error) {
    if (request.mode !== 'full' || error instanceof PsdFormatError) throw error
    // When the basic try fails as well, the error of the full one is thrown, so the user reads the
    // first cause.
    const basic = await importPsdDocument({ ...request, mode: 'basic' }, report).catch(() => {
      throw error
    })
    const note = `Recreating styles and adjustments failed (${textOf(error)}), so only basic layers were imported.`
    return { ...basic, warnings: [note, ...basic.warnings] }
  }
}

self.onmessage = ({ data }: MessageEvent<PsdImportRequest>) => {
  importOrSimplify(data).then(
    (document) => post({ document }),
    (error: unknown) => post({ error: textOf(error) }),
  )
}
