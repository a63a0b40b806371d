import { Crosshair, Film } from 'lucide-react'
import { okTrackedFrames } from '../../../document/evaluation/tracker-samples.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { trackerParentOf, videoTrackers } from '../../../document/records/property-paths.ts'
import type { Tracker, TrackerRef } from '../../../document/records/tracking-types.ts'
import { requestTrackerParenting } from '../../services/tracker-parent-requests.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { LayerTypeIcon } from '../../kit/panel/layer-type-icon.tsx'
import { findLayer, getActiveComp, isAncestorOrSelf } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { TrackerColorIcon } from '../../properties/tracking/tracker-color-icon.tsx'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { rowTargets } from './layer-facts.ts'
import type { LinkOption } from './link-options.ts'

export type PickEvent = Parameters<typeof openContextMenu>[0]

function solvedTrackers(layer: Layer): Tracker[] {
  return videoTrackers(layer).filter((tracker) => okTrackedFrames(tracker).length > 0)
}

/** How a layer follows another: as a whole, its stabilised picture, or its trackers. */
type Following = 'layer' | 'stabilized' | TrackerRef

/** Parents the layer, and all selected with it, except those that the parent itself follows. */
function parentTo(layerId: string, parentId: string | null, following: Following = 'layer') {
  const state = editorStore.getState()
  runInUndoBatch(() => {
    for (const id of rowTargets(layerId, state)) {
      const comp = getActiveComp(editorStore.getState().project)
      if (!comp || (parentId && isAncestorOrSelf(comp, id, parentId))) continue
      if (!parentId || following === 'layer') state.setLayerParent(id, parentId)
      else if (following === 'stabilized') state.setLayerParentStabilized(id, parentId)
      else state.setLayerParentTracker(id, parentId, following)
    }
  })
}

async function askForTrackers(layerId: string, video: Layer) {
  const trackers = solvedTrackers(video)
  if (trackers.length === 0) return
  const state = editorStore.getState()
  const layer = findLayer(getActiveComp(state.project), layerId)
  const count = rowTargets(layerId, state).length
  const answer = await requestTrackerParenting({
    childName: count > 1 ? `${count} layers` : (layer?.name ?? 'Layer'),
    parentName: video.name,
    trackers,
    initial: layer?.parentId === video.id ? trackerParentOf(layer) : null,
  })
  if (answer) parentTo(layerId, video.id, answer)
}

/** For a layer that was clicked as the parent. A tracked film asks what of it the layer follows. */
export function pickParent(event: PickEvent, layerId: string, parent: Layer): void {
  if (solvedTrackers(parent).length === 0) return parentTo(layerId, parent.id)
  openContextMenu(event, [
    { label: 'Layer', icon: <Film />, onSelect: () => parentTo(layerId, parent.id, 'stabilized') },
    { label: 'Motion Trackers…', icon: <Crosshair />, onSelect: () => void askForTrackers(layerId, parent) },
  ])
}

const STABILIZED = '::__stab'
const TRACKERS = '::__trackers'

/** What the parent list holds for a layer. */
export function parentValue({ parentId, parentTrackerId, parentStabilized }: Layer): string {
  if (!parentId) return ''
  return parentId + (parentTrackerId ? TRACKERS : parentStabilized ? STABILIZED : '')
}

export function chooseParent(layerId: string, value: string): void {
  const [parentId, part] = value.split('::')
  const parent = findLayer(getActiveComp(editorStore.getState().project), parentId)
  if (part === '__trackers') {
    if (parent) void askForTrackers(layerId, parent)
  } else parentTo(layerId, parent?.id ?? null, part === '__stab' ? 'stabilized' : 'layer')
}

/** The trackers that the layer follows on the film, or what leads to them. */
function trackerParentLabel(layer: Layer, video: Layer): string {
  const following = layer.parentId === video.id ? trackerParentOf(layer) : null
  if (!following) return 'Motion Trackers…'
  const nameOf = (trackerId: string) => videoTrackers(video).find(({ id }) => id === trackerId)?.name ?? '?'
  const first = nameOf(following.trackerId)
  if (!following.secondaryTrackerId || following.mode === 'position') return first
  const both = `${first} + ${nameOf(following.secondaryTrackerId)}`
  return following.mode === 'position-rotation' ? `${both} (Pos+Rot)` : `${both} (Pos+Rot+Scale)`
}

export function parentLabel(layer: Layer, parent: Layer | null): string {
  if (!parent) return ''
  return layer.parentTrackerId ? `${parent.name} · ${trackerParentLabel(layer, parent)}` : parent.name
}

function trackerOption(layer: Layer, video: Layer): LinkOption {
  const following = layer.parentId === video.id ? trackerParentOf(layer) : null
  const single = following?.secondaryTrackerId ? null : following?.trackerId
  const tracker = videoTrackers(video).find(({ id }) => id === single)
  return {
    value: video.id + TRACKERS,
    label: trackerParentLabel(layer, video),
    icon: tracker ? <TrackerColorIcon tracker={tracker} /> : <Crosshair />,
  }
}

/** All layers but this one and those that follow it. Tracked films are chosen by what of them is followed. */
export function parentOptions(comp: Composition, layer: Layer): LinkOption[] {
  return comp.layers
    .filter(({ id }) => !isAncestorOrSelf(comp, layer.id, id))
    .map((parent) => {
      const option = { value: parent.id, label: parent.name, icon: <LayerTypeIcon layer={parent} /> }
      if (solvedTrackers(parent).length === 0) return option
      const picture = { value: parent.id + STABILIZED, label: parent.name, icon: <Film />, standalone: true }
      return { ...option, children: [picture, trackerOption(layer, parent)] }
    })
}
