/*
 * Turns the bytes of a PSD into the document that the import hands back. The header is checked
 * first, then the reader parses the structure while pixels stay packed, and the mode decides
 * whether just the saved composite or the layers too are decoded. A composite that can't be
 * decoded ends a flattened import, but costs a layered one no more than a warning. Progress ends
 * at 1 once the contents are complete.
 */
import { getCompositeImageData, readPsd, type Psd } from 'ag-psd'
import { PsdLayerConverter } from './psd-layers.ts'
import { checkPsdHeader, checkPsdLayerBudget, PSD_HEADER_BYTES, PsdFormatError } from './psd-limits.ts'
import { encodePngBitmap, placePixels } from './psd-pixels.ts'
import { keepColorProfile } from './psd-profile.ts'
import type { PsdBitmap, PsdImportDocument, PsdImportRequest } from './psd-types.ts'

type Progress = (progress: number) => void
type Contents = Pick<PsdImportDocument, 'layers' | 'composite' | 'warnings'>

const UNPACKED = 0
const READER_MEMORY_BYTES = 512 * 1024 * 1024

/** Fails with a sentence for the user; with a `PsdFormatError` when no other mode would do better. */
export async function importPsdDocument(request: PsdImportRequest, onProgress: Progress): Promise<PsdImportDocument> {
  const { bytes, name, mode } = request
  const { isGrayscale } = checkPsdHeader(bytes)
  const psd = readStructure(request)
  const contents = await (mode === 'flattened'
    ? flatContents(psd, onProgress)
    : layeredContents(psd, { isFull: mode === 'full', isGrayscale }, onProgress))
  // Gets the same object that is spread into the result below, so it has to run before the return.
  keepColorProfile(psd, contents)
  onProgress(1)
  const { width, height } = psd
  // "poster.PSD" becomes "poster"; a file called just ".psd" leaves nothing and takes the fallback
  // name.
  return { name: name.replace(/\.psd$/i, '') || 'Photoshop Composition', width, height, ...contents }
}

/** The reader's own words mean nothing to the user. */
function damagedFile(cause: unknown): PsdFormatError {
  // Tells the reader's memory limit from real damage by the wording of its message, so a change of
  // that wording would turn the first sentence into the second.
  const isTooLarge = cause instanceof Error && /memory limit/i.test(cause.message)
  const text = isTooLarge
    ? 'The PSD exceeds the import memory budget. Import smaller documents or fewer layers at a time.'
    : 'This Photoshop document is damaged or cut off and could not be read.'
  return new PsdFormatError(text, { cause })
}

/** Colour table, resources and layers each begin with their length. The reader would take what is missing for zeros. */
function checkSectionsAreWhole(bytes: ArrayBuffer) {
  const view = new DataView(bytes)
  let end = PSD_HEADER_BYTES
  // Each step adds the four length bytes and the length itself. Lengths of 0, 100 and 5000 move
  // the end from 26 to 30, 134 and 5138, so a shorter file is cut off. A length field beyond the
  // end of the buffer makes getUint32 throw, which the caller handles alike.
  for (let section = 0; section < 3; section++) end += 4 + view.getUint32(end)
  if (end > bytes.byteLength) throw new Error('The layers are cut off.')
}

/** Pixels stay packed until they are asked for. */
function readStructure({ bytes, mode }: PsdImportRequest): Psd {
  try {
    checkSectionsAreWhole(bytes)
    return readPsd(bytes, {
      useRawData: true,
      skipThumbnail: true,
      skipLinkedFilesData: true,
      skipLayerImageData: mode === 'flattened',
      totalMemoryLimit: READER_MEMORY_BYTES,
    })
  } catch (error) {
    throw damagedFile(error)
  }
}

async function decodeComposite(psd: Psd): Promise<PsdBitmap | undefined> {
  // Without "Maximize Compatibility" a blank picture stands in its place.
  if (psd.children?.length && psd.imageResources?.versionInfo?.hasRealMergedData === false) return undefined
  // Must come before the reader decodes the picture, since afterwards filled-in pixels can't be
  // told from saved ones.
  if (isCompositeCutOff(psd)) throw new Error('The composite image is cut off.')
  const picture = getCompositeImageData(psd)
  return picture && encodePngBitmap(placePixels(picture))
}

/** The reader would fill in what is missing without a word. */
function isCompositeCutOff({ rawCompositeData: data, width, height, channels = 1, bitsPerChannel = 8 }: Psd): boolean {
  if (!data) return false
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  const rows = height * channels
  // Two bytes name the packing, then the plain rows follow. An image of 100 by 50 with three 8-bit
  // channels needs 2 + 15000 bytes.
  if (view.getUint16(0) === UNPACKED) return data.length < 2 + (rows * width * bitsPerChannel) / 8
  // The lengths of all packed rows come first.
  const rowsStart = 2 + 2 * rows
  let length = rowsStart
  // Stops as soon as the sum exceeds the data. When even the table of lengths is incomplete the
  // loop doesn't start, so no length is read past the end.
  for (let at = 2; at < rowsStart && length <= data.length; at += 2) length += view.getUint16(at)
  return data.length < length
}

async function flatContents(psd: Psd, onProgress: Progress): Promise<Contents> {
  onProgress(0.3)
  const composite = await decodeComposite(psd).catch((error: unknown) => {
    throw damagedFile(error)
  })
  if (composite) return { layers: [], composite, warnings: [] }
  throw new PsdFormatError(
    'This PSD has no saved composite image to flatten. Re-save it with Maximize Compatibility enabled in Photoshop, or import it as layers.',
  )
}

async function layeredContents(
  psd: Psd,
  options: { isFull: boolean; isGrayscale: boolean },
  onProgress: Progress,
): Promise<Contents> {
  // Runs before the converter so that an oversized document fails before its layers are decoded.
  const total = checkPsdLayerBudget(psd.children ?? [], psd.width * psd.height)
  const notes = new Set<string>()
  const { bitsPerChannel: bits = 8 } = psd
  if (bits > 8) {
    notes.add(`${bits}-bit channels were converted to 8-bit PNG layers; high-dynamic-range values are clipped.`)
  }
  // The extra one in the divisor leaves a share for the composite: with four layers the last one
  // reports 0.8.
  const onLayerDone = (count: number) => onProgress(count / (total + 1))
  const layers = await new PsdLayerConverter(psd, { ...options, notes, onLayerDone }).convertAll()
  const composite = await decodeComposite(psd).catch(() => {
    notes.add('The saved Photoshop composite could not be decoded; individual layers were still imported.')
    return undefined
  })
  if (layers.length > 0 || composite) return { layers, composite, warnings: [...notes] }
  throw new PsdFormatError(
    'This PSD has neither readable layers nor a saved composite image. Re-save it with Maximize Compatibility enabled in Photoshop.',
  )
}
