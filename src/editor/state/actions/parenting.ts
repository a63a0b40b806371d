/*
 * Gives a layer a parent: another layer, a tracker of a video, or its stabilised picture. The
 * three actions describe what they want as one parenting record and hand it to changeParent. That
 * refuses impossible parents, passes over what is already so, and leaves the new numbers to
 * changeParentKeepingLook.
 */
import { sameTrackerParent, trackerParentOf } from '../../../document/records/property-paths.ts'
import type { TrackerRef } from '../../../document/records/tracking-types.ts'
import { findLayer, isAncestorOrSelf } from '../document-lookups.ts'
import { changeLayer } from '../layer-change.ts'
import { changeParentKeepingLook, isPlainlyParented, type Parenting } from '../layers/parenting.ts'

/** In all of these the layer stays where it is on screen at the playhead. */
interface ParentingActions {
  setLayerParent: (layerId: string, parentId: string | null) => void
  setLayerParentTracker: (layerId: string, videoLayerId: string, tracker: string | TrackerRef) => void
  setLayerParentStabilized: (layerId: string, videoLayerId: string) => void
}

function changeParent(layerId: string, parenting: Parenting) {
  changeLayer(layerId, (layer, comp, { currentTime }) => {
    const { parentId } = parenting
    // A parent that is gone, the layer itself or one of its descendants is refused, since a circle
    // would leave the chain of parents without an end.
    if (parentId && (!findLayer(comp, parentId) || isAncestorOrSelf(comp, layerId, parentId))) return
    // The same parentId isn't enough: a layer may go from a tracker of a video to the plain video.
    // Without this test, asking again would recompute the transform for nothing.
    const isSame =
      layer.parentId === parentId &&
      Boolean(layer.parentStabilized) === Boolean(parenting.parentStabilized) &&
      (parenting.parentTrackerId
        ? sameTrackerParent(trackerParentOf(layer), trackerParentOf({ ...layer, ...parenting }))
        : parenting.parentStabilized === true || isPlainlyParented(layer))
    if (!isSame) changeParentKeepingLook(comp, layer, parenting, currentTime)
  })
}

function setLayerParentTracker(layerId: string, videoLayerId: string, tracker: string | TrackerRef) {
  const spec = typeof tracker === 'string' ? { trackerId: tracker } : tracker
  // A second tracker counts just with a mode other than "position". Such a mode without a second
  // tracker falls back to "position", and so does a bare id.
  const secondary = (spec.mode !== 'position' && spec.secondaryTrackerId) || null
  changeParent(layerId, {
    parentId: videoLayerId,
    parentTrackerId: spec.trackerId,
    parentTrackerMode: secondary && spec.mode ? spec.mode : 'position',
    parentTrackerId2: spec.mode ? secondary : null,
  })
}

export const parentingActions: ParentingActions = {
  // An empty id counts as no parent.
  setLayerParent: (layerId, parentId) => changeParent(layerId, { parentId: parentId || null }),
  setLayerParentTracker,
  setLayerParentStabilized: (layerId, videoLayerId) =>
    changeParent(layerId, { parentId: videoLayerId, parentStabilized: true }),
}
