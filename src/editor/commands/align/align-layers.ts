import type { Bounds } from '../../../document/geometry/bounds.ts'
import { layerAlignedBox, layerContentCenter, layerContentSize } from '../../../document/layers/content-box.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { isCameraLayer, isPictureLayer } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { createAnchorMover } from './anchor-mover.ts'
import { layerCompBounds, offsetLayerPosition, parentsFirst } from './fit-layers.ts'

export type AlignOperation = 'left' | 'center-h' | 'right' | 'top' | 'center-v' | 'bottom'
type AlignReference = 'auto' | 'selection' | 'composition'
export type DistributeAxis = 'horizontal' | 'vertical'

interface LayerBounds {
  layer: Layer
  bounds: Bounds
}

function activeScene(): { comp: Composition; time: number } | null {
  const { project, currentTime: time } = editorStore.getState()
  const comp = getActiveComp(project)
  return comp && { comp, time }
}

/**
 * The selected layers that can be moved, the topmost first. Connectors and hulls lie where their sources are. What has
 * no place in the picture stays, but for a camera that is selected alone.
 */
function movableLayers(comp: Composition): Layer[] {
  const { selectedLayerIds } = editorStore.getState()
  const free = comp.layers.filter(
    (layer) => selectedLayerIds.includes(layer.id) && !isLayerLockedInComp(layer, comp) && !isConnectorOrHull(layer),
  )
  return free.length === 1 && isCameraLayer(free[0]!) ? free : free.filter(isPictureLayer)
}

function selectedBounds({ comp, time }: { comp: Composition; time: number }): LayerBounds[] {
  return movableLayers(comp).map((layer) => ({ layer, bounds: layerCompBounds(comp, layer, time, layerAlignedBox) }))
}

/** Parents go first and take their children along, which then only need the rest. */
function moveLayers(layers: readonly Layer[], wayOf: (layer: Layer, bounds: Bounds) => Vec2): void {
  const { comp } = activeScene()!
  runInUndoBatch(() => {
    for (const { id } of parentsFirst(comp, layers)) {
      const now = activeScene()!
      const layer = findLayer(now.comp, id)!
      offsetLayerPosition(
        layer,
        now.comp,
        now.time,
        wayOf(layer, layerCompBounds(now.comp, layer, now.time, layerAlignedBox)),
      )
    }
  })
}

const middleX = ({ minX, maxX }: Bounds) => (minX + maxX) / 2
const middleY = ({ minY, maxY }: Bounds) => (minY + maxY) / 2

const WAYS: Readonly<Record<AlignOperation, (to: Bounds, from: Bounds) => Vec2>> = {
  left: (to, from) => ({ x: to.minX - from.minX, y: 0 }),
  'center-h': (to, from) => ({ x: middleX(to) - middleX(from), y: 0 }),
  right: (to, from) => ({ x: to.maxX - from.maxX, y: 0 }),
  top: (to, from) => ({ x: 0, y: to.minY - from.minY }),
  'center-v': (to, from) => ({ x: 0, y: middleY(to) - middleY(from) }),
  bottom: (to, from) => ({ x: 0, y: to.maxY - from.maxY }),
}

/** Moves the selected layers to one side or the middle of all of them, or of the frame. A single one has only the frame. */
export function alignLayers(operation: AlignOperation, reference: AlignReference = 'auto'): void {
  const scene = activeScene()
  const entries = scene ? selectedBounds(scene) : []
  if (!scene || entries.length === 0) return
  const { width, height } = scene.comp
  const isToFrame = reference === 'composition' || entries.length === 1
  const target = isToFrame ? { minX: 0, minY: 0, maxX: width, maxY: height } : unite(entries)
  moveLayers(
    entries.map(({ layer }) => layer),
    (_layer, bounds) => WAYS[operation](target, bounds),
  )
}

function unite(entries: readonly LayerBounds[]): Bounds {
  return entries
    .map(({ bounds }) => bounds)
    .reduce((a, b) => ({
      minX: Math.min(a.minX, b.minX),
      minY: Math.min(a.minY, b.minY),
      maxX: Math.max(a.maxX, b.maxX),
      maxY: Math.max(a.maxY, b.maxY),
    }))
}

/** Spaces the middles of the selected layers evenly between the outermost two. */
export function distributeLayers(axis: DistributeAxis): void {
  const scene = activeScene()
  const middle = axis === 'horizontal' ? middleX : middleY
  const entries = (scene ? selectedBounds(scene) : []).toSorted((a, b) => middle(a.bounds) - middle(b.bounds))
  if (entries.length < 3) return
  const first = middle(entries[0]!.bounds)
  const step = (middle(entries.at(-1)!.bounds) - first) / (entries.length - 1)
  const targets = new Map(entries.map(({ layer }, index) => [layer.id, first + step * index]))
  moveLayers(
    entries.map(({ layer }) => layer),
    ({ id }, bounds) => {
      const way = targets.get(id)! - middle(bounds)
      return axis === 'horizontal' ? { x: way, y: 0 } : { x: 0, y: way }
    },
  )
}

/** Puts the anchor points of the selected layers at a place of their boxes, from 0 to 1. The layers stay where they are. */
export function moveAnchorToBoxPoint(place: Vec2): void {
  const scene = activeScene()
  if (!scene) return
  const { comp, time } = scene
  runInUndoBatch(() => {
    for (const layer of movableLayers(comp)) {
      const size = layerContentSize(layer, comp, editorStore.getState().project, time)
      const center = layerContentCenter(layer, time, comp)
      const { anchor, moveBy } = createAnchorMover(comp, layer, time)
      const x = center.x + (place.x - 0.5) * size.x - anchor.x
      const y = center.y + (place.y - 0.5) * size.y - anchor.y
      if (Math.abs(x) >= 1e-4 || Math.abs(y) >= 1e-4) moveBy({ x, y })
    }
  })
}
