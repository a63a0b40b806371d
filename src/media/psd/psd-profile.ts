import type { Psd } from 'ag-psd'
import { zlibSync } from 'fflate'
import type { PsdBitmap, PsdImportDocument, PsdLayerRecord } from './psd-types.ts'

/** The signature and the header, which all other chunks follow. */
const PNG_HEAD_BYTES = 33

/** What the document's colors mean, where that isn't what a PNG file means without it. */
function foreignProfileOf({ imageResources, bitsPerChannel }: Psd): Uint8Array | null {
  const profile = imageResources?.iccProfile
  // Pictures of light were given the curve of the screen already.
  if (!profile || bitsPerChannel === 32) return null
  const text = new TextDecoder('latin1').decode(profile).replaceAll('\0', '')
  return text.includes('RGB XYZ') && !text.includes('sRGB') ? profile : null
}

function checksum(bytes: Uint8Array): number {
  let rest = -1
  for (const byte of bytes) {
    rest ^= byte
    for (let bit = 0; bit < 8; bit++) rest = (rest >>> 1) ^ (rest & 1 ? 0xedb88320 : 0)
  }
  return ~rest
}

function profileChunk(profile: Uint8Array): Uint8Array<ArrayBuffer> {
  const name = new TextEncoder().encode('iCCPPSD\0\0')
  const packed = zlibSync(profile)
  const chunk = new Uint8Array(4 + name.length + packed.length + 4)
  const view = new DataView(chunk.buffer)
  view.setUint32(0, chunk.length - 12)
  chunk.set(name, 4)
  chunk.set(packed, 4 + name.length)
  view.setInt32(chunk.length - 4, checksum(chunk.subarray(4, -4)))
  return chunk
}

/** Pictures carry the document's color profile on, so that whoever shows them converts their colors. */
export function keepColorProfile(psd: Psd, { layers, composite }: Pick<PsdImportDocument, 'layers' | 'composite'>) {
  const profile = foreignProfileOf(psd)
  if (!profile) return
  const chunk = profileChunk(profile)
  const mark = (bitmap: PsdBitmap | undefined) => {
    if (!bitmap) return
    const { blob } = bitmap
    bitmap.blob = new Blob([blob.slice(0, PNG_HEAD_BYTES), chunk, blob.slice(PNG_HEAD_BYTES)], { type: blob.type })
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
