import type { Psd } from 'ag-psd'
import { zlibSync } from 'fflate'
import { addPngChunk, pngChunk } from '../shared/png-chunks.ts'
import type { PsdBitmap, PsdImportDocument, PsdLayerRecord } from './psd-types.ts'

/** What the document's colors mean, where that isn't what a PNG file means without it. */
function foreignProfileOf({ imageResources, bitsPerChannel }: Psd): Uint8Array | null {
  const profile = imageResources?.iccProfile
  // Pictures of light were given the curve of the screen already.
  if (!profile || bitsPerChannel === 32) return null
  const text = new TextDecoder('latin1').decode(profile).replaceAll('\0', '')
  return text.includes('RGB XYZ') && !text.includes('sRGB') ? profile : null
}

/** Pictures carry the document's color profile on, so that whoever shows them converts their colors. */
export function keepColorProfile(psd: Psd, { layers, composite }: Pick<PsdImportDocument, 'layers' | 'composite'>) {
  const profile = foreignProfileOf(psd)
  if (!profile) return
  const chunk = pngChunk('iCCP', new Uint8Array([...new TextEncoder().encode('PSD\0\0'), ...zlibSync(profile)]))
  const mark = (bitmap: PsdBitmap | undefined) => {
    if (bitmap) bitmap.blob = addPngChunk(bitmap.blob, chunk)
  }
  const markAll = (records: readonly PsdLayerRecord[]) => {
    for (const record of records) {
      mark(record.image)
      markAll(record.children ?? [])
    }
  }
  mark(composite)
  markAll(layers)
}
