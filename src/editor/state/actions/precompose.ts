import { generateId } from '../../../base/ids.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { createComposition, createLayer } from '../../../document/records/layer-factory.ts'
import type { Layer, Marker } from '../../../document/records/layer-types.ts'
import type { PropertySource } from '../../../document/records/property-types.ts'
import { changeDocument } from '../document-commit.ts'
import { findLayer, getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { forgetRemovedLayers, mapLayerReferences } from '../layers/layer-references.ts'
import { deselectLayers, takeOutLayers } from '../layers/layer-removal.ts'
import { changeParentKeepingLook, isPlainlyParented, unparentKeepingLook } from '../layers/parenting.ts'
import { bakeLostLinks, redirectLinks } from '../layers/property-links.ts'
import { goesWithSource, hasOwnSource, pathOnPrecomp, TRANSPARENT, wrapLayerSource } from '../layers/source-comp.ts'
import { deselectKeyframes } from '../properties/keyframe-refs.ts'
import { getPropertyAtPath, shiftLayerTime } from '../properties/property-access.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'

export interface PrecomposeOptions {
  name?: string
  /** As long as the composition, or as the moved layers. */
  duration?: 'match' | 'trim'
  /** "leave" moves only the source of one layer, and everything else stays on it. */
  mode?: 'move' | 'leave'
}

export interface PrecomposeActions {
  /** Moves layers into a new composition that takes their place. Answers its id, or "". */
  precompose: (layerIds: readonly string[], options?: PrecomposeOptions) => string
}

const MARKER_TOLERANCE = 1e-9

/** The markers of the only layer in a composition become those of the composition. */
function markersWithin(markers: readonly Marker[], duration: number): Marker[] {
  return markers
    .filter(({ time }) => time >= -MARKER_TOLERANCE && time <= duration + MARKER_TOLERANCE)
    .map(({ duration: length, ...marker }) => {
      const time = Math.min(duration, Math.max(0, marker.time))
      const left = Math.min(length ?? 0, duration - time)
      return { ...marker, id: generateId('marker'), time, ...(left > 0 && { duration: left }) }
    })
    .sort((a, b) => a.time - b.time)
}

type Matte = Pick<Layer, 'matteLayerId' | 'matteInverted' | 'matteSource'>

/** A matte that stays outside and that all moved layers use can do its work on the new layer. */
function sharedMatte(moved: readonly Layer[], isMoved: (id: string) => boolean): Matte | null {
  const [first, ...others] = moved
  const { matteLayerId, matteInverted, matteSource } = first!
  if (!matteLayerId || isMoved(matteLayerId)) return null
  const isShared = others.every(
    (layer) =>
      layer.matteLayerId === matteLayerId &&
      Boolean(layer.matteInverted) === Boolean(matteInverted) &&
      layer.matteSource === matteSource,
  )
  if (!isShared) return null
  return { matteLayerId, ...(matteInverted && { matteInverted }), ...(matteSource && { matteSource }) }
}

/** Layers that stay outside can't name those inside. A matte alone in its composition goes on being one. */
function reconnectOutside(comp: Composition, precomp: Layer, moved: readonly Layer[], inner: Composition) {
  const usedMattes = new Set<string>()
  const ids = new Set(moved.map(({ id }) => id))
  for (const layer of comp.layers) {
    if (!layer.matteLayerId || !ids.has(layer.matteLayerId)) continue
    usedMattes.add(layer.matteLayerId)
    if (moved.length > 1) continue
    layer.matteLayerId = precomp.id
    precomp.visible = false
  }
  forgetRemovedLayers(comp, moved)
  const isUnused = (id: string) => usedMattes.has(id) && !inner.layers.some(({ matteLayerId }) => matteLayerId === id)
  if (usedMattes.size > 0) {
    inner.layers = inner.layers.map((layer) => (isUnused(layer.id) ? { ...layer, visible: true } : layer))
  }
}

function moveIntoComp(draft: EditorStoreState, comp: Composition, moved: readonly Layer[], options: PrecomposeOptions) {
  const before = plainRecord(comp)
  const movedIds = new Set(moved.map(({ id }) => id))
  const isMoved = (id: string) => movedIds.has(id)
  const start = options.duration === 'trim' ? Math.min(...moved.map(({ inPoint }) => inPoint)) : 0
  const end = options.duration === 'trim' ? Math.max(...moved.map(({ outPoint }) => outPoint)) : before.duration
  const { width, height, fps } = before
  const inner = createComposition({
    name: options.name ?? `${before.name} Precomp`,
    width,
    height,
    fps,
    duration: Math.max(1 / fps, end - start),
    bgColor: TRANSPARENT,
    motionBlur: copyRecord(before.motionBlur),
  })
  for (const layer of comp.layers) {
    bakeLostLinks(before, layer, ({ layerId }) => isMoved(layerId) !== isMoved(layer.id))
    const { parentId } = layer
    if (parentId && isMoved(layer.id) !== isMoved(parentId)) unparentKeepingLook(before, layer, draft.currentTime)
    if (!isMoved(layer.id)) continue
    const isOutside = (id: string) => !isMoved(id) && findLayer(before, id) !== null
    mapLayerReferences(layer, (id, target) => (target === 'layer' && isOutside(id) ? null : id))
    shiftLayerTime(layer, -start)
    if (moved.length === 1 && layer.markers) {
      inner.markers = markersWithin(plainRecord(layer.markers), inner.duration)
      delete layer.markers
    }
  }
  inner.layers = takeOutLayers(comp, ({ id }) => isMoved(id))
  const precomp: Layer = {
    ...createLayer('precomp', before, { name: inner.name, compId: inner.id }),
    ...sharedMatte(moved, isMoved),
    inPoint: start,
    outPoint: start + inner.duration,
    solo: moved.some(({ solo }) => solo),
  }
  comp.layers.splice(before.layers.indexOf(moved[0]!), 0, precomp)
  reconnectOutside(comp, precomp, moved, inner)
  draft.project.compositions.push(inner)
  deselectLayers(draft, moved)
  draft.selectedLayerIds = [precomp.id]
  return inner.id
}

/** The layer keeps its id and all that was done to it, and shows a composition with its source. */
function leaveOnLayer(draft: EditorStoreState, comp: Composition, source: Layer, name: string): string {
  const before = plainRecord(comp)
  const isInside = ({ layerId, path }: PropertySource) => layerId === source.id && goesWithSource(source, path)
  // No link reaches from one composition into another.
  for (const layer of comp.layers) {
    bakeLostLinks(before, layer, (from, path) => isInside(from) !== isInside({ layerId: layer.id, path }))
  }
  const layer = findLayer(comp, source.id)!
  const { comp: inner, changes } = wrapLayerSource(plainRecord(layer), before, plainRecord(draft.project), name)
  for (const child of comp.layers) {
    // The trackers went inside with the picture.
    if (child.parentId === source.id && !isPlainlyParented(child)) {
      changeParentKeepingLook(before, child, { parentId: source.id }, draft.currentTime)
    }
  }
  Object.assign(layer, copyRecord(changes))
  // It went with the source. Left on a precomp, it would collapse that when the project is opened again.
  delete layer.rasterize
  for (const other of comp.layers) {
    redirectLinks(other, (from) => {
      if (isInside(from)) return null
      return from.layerId === source.id && from.path.startsWith('props.')
        ? { ...from, path: pathOnPrecomp(from.path) }
        : from
    })
  }
  draft.project.compositions.push(inner)
  deselectKeyframes(draft, ({ layerId, path }) => layerId === source.id && !getPropertyAtPath(layer, path))
  draft.selectedLayerIds = [source.id]
  return inner.id
}

function precompose(layerIds: readonly string[], options: PrecomposeOptions = {}): string {
  return changeDocument((draft) => {
    const comp = getActiveComp(draft.project)
    const moved = plainRecord(comp)?.layers.filter(({ id }) => layerIds.includes(id)) ?? []
    const [first] = moved
    if (!comp || !first) return ''
    if (options.mode === 'leave' && moved.length === 1 && hasOwnSource(first)) {
      return leaveOnLayer(draft, comp, first, options.name ?? `${comp.name} Precomp`)
    }
    return moveIntoComp(draft, comp, moved, options)
  })
}

export const precomposeActions: PrecomposeActions = { precompose }
