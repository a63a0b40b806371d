/*
 * Walks the layer tree and builds a record for each layer, with its pixels as PNG bitmaps. A full
 * import adds styles, adjustments, masks and clipping; a basic one counts what it leaves out and
 * sums that up in one note. Children are converted before their group is finished, and each list
 * of siblings is then regrouped for clipping. Failures in decoding a layer are caught close to
 * where they happen and become notes, so the other layers still come through.
 */
import { getLayerImageData, type Layer, type Psd } from 'ag-psd'
import { clamp } from '../../base/clamp.ts'
import { mapPsdAdjustment } from './psd-adjustments.ts'
import { groupClippedLayers } from './psd-clipping.ts'
import { layerDifferences } from './psd-differences.ts'
import { applyPsdMasks, hasEnabledMask, hasFeatheredMask } from './psd-masks.ts'
import { encodePngBitmap, placePixels, type PlacedPixels } from './psd-pixels.ts'
import { mapLayerStyles, mapPsdBlendMode } from './psd-styles.ts'
import type { PsdBitmap, PsdLayerRecord } from './psd-types.ts'

type Note = (text: string) => void

interface ConversionOptions {
  /** Else only pixels and groups are taken. */
  isFull: boolean
  isGrayscale: boolean
  notes: Set<string>
  onLayerDone: (finishedCount: number) => void
}

const reasonOf = (error: unknown) => (error instanceof Error && error.message) || 'unreadable data'

/** Turns the layers of one document into records. What is wrong with a single layer becomes a note. */
export class PsdLayerConverter {
  readonly #psd: Psd
  readonly #options: ConversionOptions
  /**
   * The keys are also the nouns of the summary: counts of 2 styles and 1 mask read "2 layer
   * styles, 1 mask".
   */
  readonly #skipped = { 'layer style': 0, 'adjustment layer': 0, mask: 0, 'clipping relationship': 0 }
  /**
   * Counts layers of every depth, skipped ones and groups included, to match the total that the
   * progress is divided by.
   */
  #finishedCount = 0

  constructor(psd: Psd, options: ConversionOptions) {
    this.#psd = psd
    this.#options = options
  }

  async convertAll(): Promise<PsdLayerRecord[]> {
    const records = await this.#convertList(this.#psd.children ?? [])
    const skipped = Object.entries(this.#skipped)
      .flatMap(([noun, count]) => (count > 0 ? `${count} ${noun}${count === 1 ? '' : 's'}` : []))
      .join(', ')
    const advice = 'Import again with “Recreate Styles & Adjustments” to bring them in.'
    if (skipped) this.#options.notes.add(`Basic import skipped ${skipped}. ${advice}`)
    return records
  }

  async #convertList(layers: readonly Layer[]): Promise<PsdLayerRecord[]> {
    const records: PsdLayerRecord[] = []
    for (const layer of layers) {
      if (layer.adjustment && !this.#options.isFull) this.#skipped['adjustment layer']++
      else records.push(await this.#convert(layer))
      // Releases the packed pixels as soon as the layer is done, so that they don't pile up beside
      // the PNGs. The layer can't be decoded again after this.
      delete layer.rawData
      this.#options.onLayerDone(++this.#finishedCount)
    }
    // Works per list because clipping refers to siblings. In a basic import no record is marked as
    // clipping, and the list comes back unchanged.
    return groupClippedLayers(records)
  }

  async #convert(layer: Layer): Promise<PsdLayerRecord> {
    const { isFull, notes } = this.#options
    const name = layer.name || `Layer ${this.#finishedCount + 1}`
    // Notes are a set, so the same text for two layers of the same name appears once.
    const note: Note = (text) => void notes.add(`${name}: ${text}`)
    const record = plainRecord(layer, name, note)
    if (layer.text ?? layer.placedLayer ?? layer.vectorFill) {
      // Added without the layer's name, so that it appears once for the whole document.
      notes.add(
        'Text, vector artwork, and smart objects use Photoshop’s saved raster appearance, not editable text/vector/smart-object sources.',
      )
    }
    if (isFull) this.#addLooks(record, layer, note)
    else this.#countSkipped(layer)
    const isMasked = isFull && hasEnabledMask(layer)
    // A layer with pixels gets its mask worked into their alpha here. Groups and adjustments have
    // no pixels of their own and get a separate mask below.
    if (layer.children) record.children = await this.#convertList(layer.children)
    else if (!layer.adjustment) record.image = await decodeLayerPixels(layer, isMasked, note)
    if (isMasked && (record.children ?? record.adjustment)) record.mask = await this.#decodeMaskPlate(layer, note)
    // Needs the effects, opacity, clipping and mask to be settled, so it comes after all of them.
    isolateIfNeeded(record, note)
    if (isFull) layerDifferences(layer, record).forEach(note)
    return record
  }

  #countSkipped(layer: Layer) {
    if (layer.effects && !layer.effects.disabled) this.#skipped['layer style']++
    if (hasEnabledMask(layer)) this.#skipped.mask++
    if (layer.clipping) this.#skipped['clipping relationship']++
  }

  #addLooks(record: PsdLayerRecord, layer: Layer, note: Note) {
    record.passThrough = layer.blendMode === 'pass through'
    record.clipping = Boolean(layer.clipping)
    try {
      // If this throws, the record keeps the empty list it started with.
      record.effects = mapLayerStyles(layer.effects, this.#psd.imageResources?.globalAngle, note)
    } catch (error) {
      note(`layer styles could not be read (${reasonOf(error)}) and were skipped.`)
    }
    if (!layer.adjustment) return
    try {
      record.adjustment = mapPsdAdjustment(layer.adjustment, this.#options.isGrayscale) ?? undefined
    } catch (error) {
      note(`adjustment settings could not be read (${reasonOf(error)}).`)
    }
    // An adjustment without a counterpart stays in the list as a hidden record. One that was
    // hidden in the file stays hidden either way.
    record.visible &&= Boolean(record.adjustment)
    note(
      record.adjustment
        ? 'adjustment was mapped to an editable Quorvel effect; rendering may differ.'
        : `the ${layer.adjustment.type} adjustment is unsupported and the layer was skipped.`,
    )
  }

  /** White, as large as the document, and opaque where the masks let the layer through. */
  async #decodeMaskPlate(layer: Layer, note: Note): Promise<PsdBitmap | undefined> {
    const { width, height } = this.#psd
    try {
      // Four bytes for each pixel of the document, whatever the size of the mask: 4000 by 3000
      // takes 48 million bytes.
      const data = new Uint8ClampedArray(width * height * 4).fill(255)
      return await encodeMasked({ data, width, height, left: 0, top: 0 }, layer, note)
    } catch (error) {
      note(`the mask could not be decoded (${reasonOf(error)}) and was skipped.`)
      // Without a mask the layer is still imported, and shows in full.
      return undefined
    }
  }
}

function plainRecord(layer: Layer, name: string, note: Note): PsdLayerRecord {
  const blendMode = mapPsdBlendMode(layer.blendMode)
  if (!blendMode) note(`unsupported blend mode “${layer.blendMode}” was changed to Normal.`)
  const { all, composite, position } = layer.protected ?? {}
  return {
    name,
    visible: !layer.hidden,
    locked: Boolean(all || composite || position),
    label: layer.layerColor ?? 'none',
    opacity: clamp(layer.opacity ?? 1, 0, 1) * clamp(layer.fillOpacity ?? 1, 0, 1) * 100,
    blendMode: blendMode ?? 'normal',
    passThrough: false,
    clipping: false,
    effects: [],
  }
}

function isolateIfNeeded(record: PsdLayerRecord, note: Note) {
  const { children, passThrough, mask, effects, opacity, clipping } = record
  // A group that passes through has no picture of its own to which a mask, effects, opacity or
  // clipping could be applied, so any of these makes it an isolated group.
  if (!children || !passThrough || !(mask || effects.length > 0 || opacity !== 100 || clipping)) return
  record.passThrough = false
  note(
    'this pass-through group needs isolation for its mask, effects, opacity, or clipping; backdrop blending may differ.',
  )
}

async function encodeMasked(pixels: PlacedPixels, layer: Layer, note: Note): Promise<PsdBitmap> {
  // Changes the alpha of the pixels in place, so it must finish before they are encoded.
  await applyPsdMasks(pixels, layer)
  if (hasFeatheredMask(layer)) note('mask coverage is preserved, but Photoshop mask feathering may differ.')
  return encodePngBitmap(pixels)
}

async function decodeLayerPixels(layer: Layer, isMasked: boolean, note: Note): Promise<PsdBitmap | undefined> {
  try {
    const picture = getLayerImageData(layer)
    if (picture) {
      const pixels = placePixels(picture, layer.left, layer.top)
      // The await keeps a failure of masking or encoding inside this try.
      return await (isMasked ? encodeMasked(pixels, layer, note) : encodePngBitmap(pixels))
    }
    note('no saved layer pixels were available; the layer was skipped.')
  } catch (error) {
    // A failure with the mask is tried again without it. If that fails too, the inner call has
    // already written the note on the pixels, and this one adds none.
    const unmasked = isMasked ? await decodeLayerPixels(layer, false, note) : undefined
    if (unmasked) note(`the layer mask could not be decoded (${reasonOf(error)}); imported without its mask.`)
    if (!isMasked) note(`layer pixels could not be decoded (${reasonOf(error)}); the layer was skipped.`)
    return unmasked
  }
  return undefined
}
