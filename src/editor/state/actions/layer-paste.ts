import { servingAmong } from '../../../document/evaluation/named-layers.ts'
import { timeRemapPropertyOf } from '../../../document/evaluation/time-remap.ts'
import type { Asset, Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import { shapePropsOf } from '../../../document/records/value-predicates.ts'
import { restoredCompTime } from '../comp-times.ts'
import { changeDocument } from '../document-commit.ts'
import { compContainsComp, findComp, getActiveComp } from '../document-lookups.ts'
import { getEditorClipboard, pasteLutFiles } from '../editor-clipboard.ts'
import { nameCopiesInFormulas } from '../layers/formula-names.ts'
import { copyLayersAsNew } from '../layers/layer-copies.ts'
import { mapIdsBy, mapLayerReferences } from '../layers/layer-references.ts'
import { isPlainlyParented, unparentKeepingLook } from '../layers/parenting.ts'
import { keepParticleLives } from '../layers/particle-lives.ts'
import { beginLayerAt, clampPlacedLayer, layerAssetId, writeSource } from '../layers/source-range.ts'
import { firstContentIndex } from '../layers/stack-position.ts'
import { nextCopyName } from '../names.ts'
import { copyPanelExpansion } from '../panel-expansion.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { shiftLayerTime } from '../properties/property-access.ts'
import { copyScaleLinks } from '../scale-links.ts'
import { getState } from '../store-state.ts'
import { keyTimesOnFrames, roundToFrame } from '../time-functions.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'

interface LayerPasteActions {
  /**
   * The layers keep their place in time, on the nearest frames; those that would all lie beyond the composition's end begin
   * at the playhead. Answers those whose media or composition the project doesn't hold.
   */
  pasteLayers: () => readonly Layer[]
}

function hasSource(layer: Layer, project: Project): boolean {
  const assetId = layerAssetId(layer)
  const { props } = layer
  if (assetId) return project.assets.some(({ id }) => id === assetId)
  return props.type !== 'precomp' || findComp(project, props.precomp.compId) !== null
}

/** Layers from another project show the same composition or file in this one, where it has another id. */
function withOwnSources(project: Project, layers: readonly Layer[], copied: readonly Asset[]): readonly Layer[] {
  const { assets, compositions } = project
  return layers.map((layer) => {
    if (layer.props.type === 'precomp' && !hasSource(layer, project)) {
      const { precomp } = layer.props
      const imported = compositions.findLast(({ importedId }) => importedId === precomp.compId)
      return imported ? { ...layer, props: { type: 'precomp', precomp: { ...precomp, compId: imported.id } } } : layer
    }
    const assetId = layerAssetId(layer)
    if (!assetId || assets.some(({ id }) => id === assetId)) return layer
    const { filePath, importKey } = copied.find(({ id }) => id === assetId) ?? {}
    const candidates = assets.filter(({ type }) => type === layer.type)
    // A file that was retouched since it was imported has another key in a project that took it in later.
    const same =
      (filePath && candidates.find((asset) => asset.filePath === filePath)) ||
      (importKey && candidates.find((asset) => asset.importKey === importKey)) ||
      // Parts of drawings have neither; with one, it is another picture by now.
      candidates.findLast((asset) => asset.importedId === assetId && !asset.importKey && !importKey)
    if (!same) return layer
    const own = copyRecord(layer)
    writeSource(own, same.id)
    return own
  })
}

/** Without compositions that would show themselves, sources that are gone, and with one camera at most. */
function pastableLayers(layers: readonly Layer[], comp: Composition, project: Project): Layer[] {
  let hasCamera = comp.layers.some(({ type }) => type === 'camera')
  return layers.filter((layer) => {
    const { type, props } = layer
    if (type === 'camera') {
      const isFirst = !hasCamera
      hasCamera = true
      return isFirst
    }
    if (!hasSource(layer, project)) return false
    return props.type !== 'precomp' || !compContainsComp(project, comp.id, props.precomp.compId)
  })
}

/** A layer that is named, but is neither pasted nor in the composition, is given up. */
function forgetAbsentLayers(layer: Layer, presentIds: ReadonlySet<string>, formerIds: readonly string[]) {
  const named = [layer.parentId, layer.matteLayerId, ...(shapePropsOf(layer)?.layerIds ?? []), ...formerIds]
  const absent = named.flatMap((id) => (id && !presentIds.has(id) ? [[id, null] as const] : []))
  if (absent.length > 0) mapLayerReferences(layer, mapIdsBy(new Map(absent)))
}

/** What leaves its parent behind stays where it was on screen at the playhead. */
function withoutFormerParents(
  layers: readonly Layer[],
  from: Composition,
  present: readonly Layer[],
  time: number,
): readonly Layer[] {
  const parentIds = new Set([...layers, ...present].map(({ id }) => id))
  return layers.map((layer) => {
    if (!layer.parentId || parentIds.has(layer.parentId)) return layer
    if (!isPlainlyParented(layer) && servingAmong(layers, from, layer, layer.parentId, 'tracker')) return layer
    const free = copyRecord(layer)
    unparentKeepingLook(from, free, time)
    return free
  })
}

/**
 * Puts a layer from a composition with other frames onto the nearest ones, as it would otherwise begin and change a frame
 * late. Its medium keeps its place.
 */
function moveOntoFrames(layer: Layer, formerFps: number, fps: number) {
  keepParticleLives(layer, formerFps, fps)
  const remap = timeRemapPropertyOf(layer)
  for (const { property } of animatedPropertiesOf(layer)) {
    if (property === remap) continue
    const times = keyTimesOnFrames(
      property.keyframes.map(({ time }) => time),
      fps,
    )
    property.keyframes.forEach((key, index) => (key.time = times[index]!))
  }
  for (const marker of layer.markers ?? []) marker.time = roundToFrame(marker.time, fps)
  beginLayerAt(layer, roundToFrame(layer.inPoint, fps))
  layer.outPoint = Math.max(layer.inPoint + 1 / fps, roundToFrame(layer.outPoint, fps))
}

/** A piece that was taken out to be put in elsewhere is followed there, too, by those who follow the other pieces. */
function rejoinPieces(copies: readonly Layer[], sources: readonly Layer[], present: readonly Layer[]) {
  const groups = new Set(present.map(({ cutGroup }) => cutGroup))
  const ids = new Set(present.map(({ id }) => id))
  sources.forEach(({ id, cutGroup }, index) => {
    if (cutGroup && groups.has(cutGroup) && !ids.has(id)) copies[index]!.cutGroup = cutGroup
  })
}

/** Of layers that were copied late in a long composition, a short one would show nothing. */
function bringBeforeEnd(layers: readonly Layer[], { duration, fps }: Composition, time: number) {
  const start = Math.min(...layers.filter((layer) => !isCameraLayer(layer)).map(({ inPoint }) => inPoint))
  if (start < duration || start === Infinity) return
  for (const layer of layers) shiftLayerTime(layer, roundToFrame(time, fps) - start, fps)
}

function pasteLayers(): readonly Layer[] {
  const copied = getEditorClipboard()
  if (copied?.kind !== 'layers') return []
  const copies = withOwnSources(getState().project, copied.layers, copied.assets)
  changeDocument((draft) => {
    const comp = getActiveComp(draft.project)
    const project = plainRecord(draft.project)
    const before = plainRecord(comp)
    const sources = before ? pastableLayers(copies, before, project) : []
    if (!comp || !before || sources.length === 0) return
    const time = copied.comp.id === comp.id ? draft.currentTime : restoredCompTime(draft, copied.comp)
    const { layers, newIds } = copyLayersAsNew(
      withoutFormerParents(sources, copied.comp, before.layers, time),
      copied.comp,
    )
    rejoinPieces(layers, sources, before.layers)
    const presentIds = new Set([...before.layers, ...layers].map(({ id }) => id))
    const formerIds = copied.comp.layers.map(({ id }) => id)
    const names = before.layers.map(({ name }) => name)
    for (const layer of layers) {
      forgetAbsentLayers(layer, presentIds, formerIds)
      if (names.includes(layer.name)) layer.name = nextCopyName(layer.name, names)
      names.push(layer.name)
      if (before.fps !== copied.comp.fps) moveOntoFrames(layer, copied.comp.fps, before.fps)
      clampPlacedLayer(layer, project, 1 / before.fps)
    }
    bringBeforeEnd(layers, before, draft.currentTime)
    const stack = before.layers.toSpliced(firstContentIndex(before.layers), 0, ...layers)
    nameCopiesInFormulas(layers, sources, copied.comp, { ...before, layers: stack }, newIds)
    comp.layers = stack
    pasteLutFiles(
      draft.project,
      layers.flatMap(({ effects }) => effects),
    )
    copyPanelExpansion(draft.project, newIds, copied.expansion)
    copyScaleLinks(draft, newIds)
    draft.selectedLayerIds = layers.map(({ id }) => id)
  })
  const { project } = getState()
  return copies.filter((layer) => !hasSource(layer, project))
}

export const layerPasteActions: LayerPasteActions = { pasteLayers }
