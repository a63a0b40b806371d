import { generateId } from '../../../base/ids.ts'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { ImportedEffect, PsdBitmap, PsdImportDocument, PsdLayerRecord } from '../../../media/psd/psd-types.ts'
import { EFFECT_BLEND_MODES } from '../../../render/effects/catalogue/effect-blend-modes.ts'
import { errorMessageOf } from '../../services/feedback/error-dialog-store.ts'
import { LABEL_COLOR_BY_NAME, SLATE_LABEL_COLOR } from '../../state/label-colors.ts'
import { placeInDocument, PSD_REFERENCE_NAME } from './document-parts.ts'
import { LayeredImport } from './imported-item.ts'

interface Building {
  items: LayeredImport
  notes: Set<string>
}

const PSD_LABEL_COLORS = new Map([
  ['red', LABEL_COLOR_BY_NAME.Red],
  ['orange', LABEL_COLOR_BY_NAME.Orange],
  ['yellow', LABEL_COLOR_BY_NAME.Yellow],
  ['green', LABEL_COLOR_BY_NAME.Green],
  ['blue', LABEL_COLOR_BY_NAME.Blue],
  ['violet', LABEL_COLOR_BY_NAME.Purple],
  ['gray', LABEL_COLOR_BY_NAME.Slate],
])
const ALPHA_CHANNEL = 3

/** A composition for the document and one for each group, with notes on what may look different. */
export function buildPsdCompositions(psd: PsdImportDocument, importKey: string) {
  const items = new LayeredImport(psd, importKey)
  const notes = new Set(psd.warnings)
  const layers = buildLayers(psd.layers, { items, notes })
  if (psd.composite) {
    const reference = pictureLayer(items, PSD_REFERENCE_NAME, psd.composite)
    layers.unshift({ ...reference, locked: true, labelColor: LABEL_COLOR_BY_NAME.Brown, visible: layers.length === 0 })
  }
  items.root.layers = layers
  return { items, notes: [...notes] }
}

function pictureLayer(items: LayeredImport, name: string, bitmap: PsdBitmap): Layer {
  const { blob, left, top, width, height } = bitmap
  const facts = { placeInDocument: placeInDocument(bitmap, items.root) }
  return items.addPicture(name, blob, { x: left, y: top, w: width, h: height }, facts)
}

/** Takes the bottom record first, and answers the top layer first. */
function buildLayers(records: readonly PsdLayerRecord[], building: Building): Layer[] {
  const layers: Layer[] = []
  let base: Layer | null = null
  for (const record of records) {
    const layer = buildLayer(record, building)
    // What is clipped to a layer without pixels doesn't show, and must not take the next one below.
    if (!record.clipping) base = layer
    if (!layer) continue
    if (record.clipping) clipTo(base, layer, building.notes)
    if (record.mask) layers.push(buildMaskLayer(layer, record.mask, building))
    layers.push(layer)
  }
  return layers.reverse()
}

function layerOfKind(record: PsdLayerRecord, building: Building): Layer | null {
  const { name, children, adjustment, image } = record
  const { items } = building
  if (children) {
    const group = items.addComposition(name)
    group.layers = buildLayers(children, building)
    return { ...createLayer('precomp', items.root, { name, compId: group.id }), continuousRaster: record.passThrough }
  }
  if (adjustment) return createLayer('shape', items.root, { name, adjustment: true })
  return image ? pictureLayer(items, name, image) : null
}

function buildLayer(record: PsdLayerRecord, building: Building): Layer | null {
  const layer = layerOfKind(record, building)
  if (!layer) return null
  const { visible, locked, blendMode, adjustment } = record
  const labelColor = PSD_LABEL_COLORS.get(record.label)
  Object.assign(layer, { visible, locked, blendMode }, labelColor && { labelColor })
  layer.transform.opacity = staticProperty(record.opacity)
  for (const effect of adjustment ? [adjustment, ...record.effects] : record.effects) {
    addEffect(layer, effect, 'push', building.notes)
  }
  return layer
}

export const maskName = (layerName: string): string => `${layerName} Mask`

function buildMaskLayer(layer: Layer, bitmap: PsdBitmap, { items, notes }: Building): Layer {
  const mask = pictureLayer(items, maskName(layer.name), bitmap)
  const [own, parent] = [mask.transform.position.value, layer.transform.position.value]
  mask.transform.position = staticProperty({ x: own.x - parent.x, y: own.y - parent.y })
  // A matte would also cut off the shadow that the masked layer throws.
  if (layer.effects.length > 0 && !layer.adjustment) stencilBy(mask.id, layer, notes)
  else layer.matteLayerId = mask.id
  return { ...mask, visible: false, locked: true, labelColor: SLATE_LABEL_COLOR, parentId: layer.id }
}

function clipTo(base: Layer | null, layer: Layer, notes: Set<string>) {
  layer.visible &&= base?.visible ?? false
  if (!base) {
    notes.add(`${layer.name}: no clipping base was found; the orphaned clipping layer was disabled.`)
    return
  }
  // A stencil sees its layer without the matte.
  for (const id of base.matteLayerId ? [base.matteLayerId, base.id] : [base.id]) stencilBy(id, layer, notes)
  delete layer.continuousRaster
  if (base.transform.opacity.value !== 100 || base.effects.length > 0) {
    notes.add(`${layer.name}: clipping against a partially opaque or styled base may differ from Photoshop.`)
  }
}

/** Shows the layer only where the other is. */
function stencilBy(stencilLayer: string, layer: Layer, notes: Set<string>) {
  addEffect(layer, { effectId: 'stencil', params: { stencilLayer, channel: ALPHA_CHANNEL } }, 'unshift', notes)
}

function addEffect(layer: Layer, effect: ImportedEffect, place: 'push' | 'unshift', notes: Set<string>) {
  try {
    layer.effects[place](importedEffectToInstance(effect))
  } catch (error) {
    notes.add(`${layer.name}: ${errorMessageOf(error, 'an imported effect')} was skipped.`)
  }
}

function importedEffectToInstance({ effectId, params: imported }: ImportedEffect): EffectInstance {
  const definition = EffectRegistry.get(effectId)
  if (!definition) throw new Error(`Unsupported imported effect: ${effectId}`)
  const params = defaultEffectParams(definition)
  for (const [id, value] of Object.entries(imported)) {
    const isBlendName = id === 'blend' && typeof value === 'string'
    const stored = isBlendName
      ? Math.max(
          0,
          EFFECT_BLEND_MODES.findIndex((mode) => mode === value),
        )
      : value
    params[id] = { ...params[id], ...staticProperty(stored) }
  }
  return { id: generateId('fx'), effectId, enabled: true, params }
}
