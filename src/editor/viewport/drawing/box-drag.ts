import { activeCameraLayer } from '../../../document/layers/camera-settings.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { GizmoDragFeedback } from '../gizmo/gizmo-types.ts'
import type { SnapResult } from '../snapping/snap-types.ts'

/** The pointer, in the composition. */
export interface PointerSample {
  point: Vec2
  shiftKey: boolean
  altKey: boolean
  /** Ctrl or Cmd. */
  snapKey: boolean
}

/** What is drawn of a drag, besides the layers that it changes. */
export interface DragLook {
  snap?: SnapResult
  marquee?: Rect
  /** What is being drawn on a layer, as the data of an SVG path in the composition. */
  outline?: { d: string; color: string }
  cursor?: string
  gizmo?: GizmoDragFeedback
}

export interface BoxDrag {
  /** How far the pointer has to go before anything happens, in screen pixels. */
  threshold: number
  /** Told the newest pointer once a frame. */
  update: (pointer: PointerSample) => DragLook
  /** On release; not when the drag was cancelled. */
  end?: (hasMoved: boolean) => void
  /** The document is back as it was already. */
  cancel?: () => void
  /** Last of all, however the drag ends; also when its overlay goes. */
  release?: () => void
}

/** The document as it was when a drag began. */
export interface DragScene {
  comp: Composition
  project: Project
  time: number
  /** Screen pixels per composition pixel. */
  scale: number
}

export function currentScene(scale: number): DragScene | null {
  const { project, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  return comp && { comp, project, time: currentTime, scale }
}

/** What a drag of one of them acts on: the selected layers that are free to change. */
export function draggableLayers({ comp }: DragScene): Layer[] {
  const selected = new Set(editorStore.getState().selectedLayerIds)
  const camera = activeCameraLayer(comp)
  return comp.layers.filter((layer) => selected.has(layer.id) && layer !== camera && !isLayerLockedInComp(layer, comp))
}

/** The same with one of them first; empty when that one isn't free. */
export function layersDraggedWith(scene: DragScene, layerId: string): Layer[] {
  const layers = draggableLayers(scene)
  const grabbed = layers.find(({ id }) => id === layerId)
  return grabbed ? [grabbed, ...layers.filter((layer) => layer !== grabbed)] : []
}
