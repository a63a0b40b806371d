import { layerBox } from '../../../document/layers/layer-bounds.ts'
import { staticProperty, createLayer } from '../../../document/layers/layer-factory.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { ProjectItemRef } from '../../kit/drag-data.ts'
import { compContainsComp, findComp, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { snapMove } from '../snapping/snap-engine.ts'
import { layerSnapPaths } from '../snapping/snap-paths.ts'
import { findSnapTargets } from '../snapping/snap-targets.ts'
import type { SnapResult } from '../snapping/snap-types.ts'

/** What is dragged from the project panel, as far as it can become a layer of the active composition. */
interface DroppedSource {
  item: ProjectItemRef
  name: string
  width: number
  height: number
  /** Of images. */
  pictureUrl?: string
}

export interface DropPreview extends SnapResult {
  /** Where the middle of the items lands. */
  position: Vec2
  sources: readonly DroppedSource[]
}

function sourceOf(project: Project, target: Composition, item: ProjectItemRef): DroppedSource | null {
  if (item.kind === 'comp') {
    const comp = findComp(project, item.id)
    if (!comp || compContainsComp(project, target.id, comp.id)) return null
    return { item, name: comp.name, width: comp.width, height: comp.height }
  }
  const asset = project.assets.find(({ id }) => id === item.id)
  if (!asset) return null
  const { name, width = 0, height = 0, type, objectUrl } = asset
  return { item, name, width, height, ...(type === 'image' && objectUrl && { pictureUrl: objectUrl }) }
}

/** A layer such as the drop will make, at the pointer. */
function layerFor(project: Project, target: Composition, { kind, id }: ProjectItemRef, position: Vec2): Layer {
  const type = kind === 'comp' ? 'precomp' : project.assets.find((asset) => asset.id === id)!.type
  const layer = createLayer(type, target, kind === 'comp' ? { compId: id } : { assetId: id })
  return { ...layer, transform: { ...layer.transform, position: staticProperty(position) } }
}

/** Where items that are dragged over the composition would land. */
export function snapDropPreview(pointer: Vec2, items: readonly ProjectItemRef[], scale: number): DropPreview {
  const { project, currentTime, snappingEnabled, snapSources, snapTargets, guides } = editorStore.getState()
  const composition = getActiveComp(project)
  const sources = composition ? items.flatMap((item) => sourceOf(project, composition, item) ?? []) : []
  const unsnapped = { position: pointer, correction: { x: 0, y: 0 }, lines: [], sources }
  if (!snappingEnabled || !composition || sources.length === 0) return unsnapped
  const layers = sources
    .map(({ item }) => layerFor(project, composition, item, pointer))
    .filter(({ type }) => type !== 'audio')
  const withLayers = { ...composition, layers }
  const targets = findSnapTargets({
    composition,
    project,
    time: currentTime,
    guides: guides[composition.id] ?? [],
    targets: snapTargets,
    scale,
    excludedLayerIds: new Set(),
  })
  const dragged = {
    sources: snapSources,
    anchorPoints: sources.map(() => pointer),
    boxPoints: layers.flatMap((layer) => layerBox(withLayers, project, layer, 0).corners),
    paths: snapSources.paths ? layers.flatMap((layer) => layerSnapPaths(withLayers, project, layer, 0)) : [],
  }
  const result = snapMove(targets, dragged, { x: 0, y: 0 })
  const position = { x: pointer.x + result.correction.x, y: pointer.y + result.correction.y }
  return { ...result, position, sources }
}
