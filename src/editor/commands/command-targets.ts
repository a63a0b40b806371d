import type { Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../document/records/solo-and-lock.ts'
import { findLayer, getActiveComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
import type { KeyframeRef } from '../state/editor-store-types.ts'
import { isGraphKeyframeScope } from '../state/selection-scope.ts'
import { keyframeKey } from '../state/selection-records.ts'
import { roundToFrame } from '../state/time-functions.ts'
import { GraphEditorStore } from '../state/graph/graph-editor-store.ts'
import { graphKeyframeRefs } from '../state/graph/graph-targets.ts'

/** What commands act on, read at the moment when they run. */

export function activeComp(): Composition | null {
  return getActiveComp(editorStore.getState().project)
}

/** In the order of selection. */
export function selectedLayers(): Layer[] {
  const comp = activeComp()
  return editorStore.getState().selectedLayerIds.flatMap((id) => findLayer(comp, id) ?? [])
}

export function unlockedSelectedIds(): string[] {
  const comp = activeComp()
  return selectedLayers()
    .filter((layer) => !isLayerLockedInComp(layer, comp))
    .map(({ id }) => id)
}

/** The layer whose effects are selected. */
export function effectOwner(): Layer | null {
  return findLayer(activeComp(), editorStore.getState().selectedLayerIds.at(-1))
}

/** The selected layers, or all of the composition when none is selected. */
export function selectedOrAllLayers(): readonly Layer[] {
  return editorStore.getState().selectedLayerIds.length ? selectedLayers() : (activeComp()?.layers ?? [])
}

/** On the curves of the graph editor; null unless it shows the active composition. */
export function graphKeyframes(): readonly KeyframeRef[] | null {
  const { open, displayCompId, visibleChannels } = GraphEditorStore.get()
  const isShown = open && displayCompId === activeComp()?.id
  return isShown ? graphKeyframeRefs(editorStore.getState().project, visibleChannels) : null
}

/** Whether the keys act on the curves rather than on the layers' strips. */
export function isWorkingInGraph(): boolean {
  return GraphEditorStore.get().open && isGraphKeyframeScope()
}

/** The selected keyframes; in the graph editor only those that it shows. */
export function keyframeTargets(): readonly KeyframeRef[] {
  const { selectedKeyframes } = editorStore.getState()
  if (!isWorkingInGraph()) return selectedKeyframes
  const shown = new Set(graphKeyframes()?.map(keyframeKey))
  return selectedKeyframes.filter((ref) => shown.has(keyframeKey(ref)))
}

/** The playhead, on a frame. */
export function now(): number {
  return roundToFrame(editorStore.getState().currentTime, activeComp()?.fps ?? 1)
}
