import { createLayer, type NewLayerOptions } from '../../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer, LayerType } from '../../../document/records/layer-types.ts'
import { anySolo } from '../../../document/records/solo-and-lock.ts'
import { hasPicture, isLayer3D } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import { changeDocument } from '../document-commit.ts'
import { findLayer, getActiveComp } from '../document-lookups.ts'
import { canFeedHull } from '../layers/hull-candidates.ts'
import { changeParentKeepingLook } from '../layers/parenting.ts'
import { placeOnWholePixels } from '../layers/pixel-places.ts'
import { firstContentIndex } from '../layers/stack-position.ts'
import { uniqueName } from '../names.ts'
import { type PaintKind, rememberedPaints, rememberedTextStyle } from '../new-layer-styles.ts'
import { uneditableLayerIds } from '../selection-cleanup.ts'
import { getState } from '../store-state.ts'
import { rememberTypedTextStyle } from '../typed-text-style.ts'
import { plainRecord } from '../working-copy.ts'
import { selectionActions } from './selection.ts'

export interface AddLayerOptions extends NewLayerOptions {
  /** What a null, connector or hull is made for; the selected layers unless given. */
  targetIds?: readonly string[]
}

interface LayerCreationActions {
  /** Answers the id of the new layer, or of the camera that the composition has already. */
  addLayer: (type: LayerType, options?: AddLayerOptions) => string
}

const PAINTS_OF: Partial<Record<LayerType, PaintKind>> = {
  shape: 'shape',
  connector: 'shape',
  convexHull: 'shape',
  text: 'text',
  solid: 'solid',
}

/**
 * The paints that the user chose last, without a "none" that would leave nothing to be seen: it may have been chosen for
 * a line, and the width of the stroke for something else since.
 */
function visiblePaints(type: LayerType, kind: PaintKind) {
  const paints = rememberedPaints(kind)
  const { fillPaint, strokePaint, strokeWidth = 0 } = paints
  const isOutline = type === 'connector' || type === 'convexHull'
  // New texts have no stroke.
  const hasStroke = type === 'shape' && strokeWidth > 0 && strokePaint?.type !== 'none'
  if (isOutline && strokePaint?.type === 'none') delete paints.strokePaint
  if (!hasStroke && fillPaint?.type === 'none') delete paints.fillPaint
  return paints
}

/** The last colours and text style that the user chose. */
function rememberedDefaults(type: LayerType): NewLayerOptions {
  const kind = PAINTS_OF[type]
  if (!kind) return {}
  const { fillColor, strokeColor, strokeWidth, fillPaint, strokePaint } = visiblePaints(type, kind)
  return {
    ...(fillColor && { defaultFill: fillColor }),
    ...(strokeColor && { defaultStroke: strokeColor }),
    ...(strokeWidth !== undefined && { defaultStrokeWidth: strokeWidth }),
    ...(fillPaint && { defaultFillPaint: fillPaint }),
    ...(strokePaint && { defaultStrokePaint: strokePaint }),
    ...(type === 'text' && { defaultTextStyle: rememberedTextStyle().base }),
  }
}

/** The first characters typed into a new text take this style. */
function rememberFirstTyping(layerId: string) {
  const { base, chars } = rememberedTextStyle()
  const { strokeColor } = rememberedPaints('text')
  const { fontFamily, fontWeight, italic } = base
  rememberTypedTextStyle(layerId, {
    ...chars,
    ...(fontFamily && { fontFamily }),
    ...(fontWeight !== undefined && { fontWeight }),
    ...(italic !== undefined && { italic }),
    ...(strokeColor && { strokeColor }),
  })
}

function linkTargets(layer: Layer, targets: readonly Layer[]) {
  const { props } = layer
  if (props.type === 'connector') {
    props.shape.layerIds = targets.flatMap((target) => (isConnectorOrHull(target) ? [] : target.id))
  }
  if (props.type === 'convexHull') {
    props.shape.layerIds = targets.flatMap((target) => (canFeedHull(target, layer.id) ? target.id : []))
  }
}

const isInSpace = (layer: Layer | undefined) => layer !== undefined && isLayer3D(layer) && !layer.adjustment

/** The index, or the one above all layers in space that a flat layer would part there: they'd no longer cover each other. */
function indexBesideSpace(layers: readonly Layer[], index: number): number {
  if (!isInSpace(layers.slice(index).find(hasPicture))) return index
  const others = layers.slice(0, index).filter(hasPicture)
  const covering = others.findLastIndex((layer) => !isInSpace(layer))
  const top = others[covering + 1]
  return top ? layers.indexOf(top) : index
}

/** Above the children of a null, below what a connector joins, else on top. */
function insertionIndex(comp: Composition, layer: Layer, targets: readonly Layer[], children: readonly Layer[]) {
  let index = 0
  if (children.length > 0) index = Math.min(...children.map((child) => comp.layers.indexOf(child)))
  else if (isConnectorOrHull(layer)) {
    const lowest = Math.max(-1, ...targets.map((target) => comp.layers.indexOf(target)))
    index = indexBesideSpace(comp.layers, lowest + 1)
  }
  return Math.max(firstContentIndex(comp.layers), index)
}

/** Formulas tell the new layer from the others, and it is seen also while some of them are soloed. */
export function fitIntoComp(layer: Layer, comp: Composition, project: Project): void {
  placeOnWholePixels(layer, comp, project)
  layer.name = uniqueName(
    layer.name,
    comp.layers.map(({ name }) => name),
  )
  if (anySolo(comp.layers)) layer.solo = true
}

export function addLayer(type: LayerType, { targetIds, ...options }: AddLayerOptions = {}): string {
  const { project, selectedLayerIds, currentTime } = getState()
  const before = getActiveComp(project)
  const camera = type === 'camera' ? before?.layers.find((layer) => layer.type === 'camera') : null
  if (!before) return ''
  if (camera) {
    selectionActions.selectLayers([camera.id])
    return camera.id
  }
  const targets = (targetIds ?? selectedLayerIds).flatMap((id) => findLayer(before, id) ?? [])
  const layer = createLayer(type, before, { ...rememberedDefaults(type), ...options })
  fitIntoComp(layer, before, project)
  linkTargets(layer, targets)
  const locked = uneditableLayerIds(before)
  const children = layer.isNull ? targets.filter((target) => !isConnectorOrHull(target) && !locked.has(target.id)) : []
  changeDocument((draft) => {
    const comp = getActiveComp(draft.project)!
    comp.layers.splice(insertionIndex(before, layer, targets, children), 0, layer)
    const plainComp = plainRecord(comp)
    for (const { id } of children) {
      changeParentKeepingLook(plainComp, findLayer(comp, id)!, { parentId: layer.id }, currentTime)
    }
    draft.selectedLayerIds = [layer.id]
  })
  if (type === 'text') rememberFirstTyping(layer.id)
  return layer.id
}

export const layerCreationActions: LayerCreationActions = { addLayer }
