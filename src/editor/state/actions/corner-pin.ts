/*
 * Links the corners of a corner pin effect to the trackers of another layer and sets the effect's
 * mode. The actions share one guard, and absent fields stand for the defaults: no link, no
 * tracker, manual mode.
 */
import {
  CORNER_PIN_EFFECT_ID,
  type CornerId,
  type CornerPinMode,
  cornerPinModeOf,
} from '../../../document/geometry/corner-pin-trackers.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { changeLayer } from '../layer-change.ts'

/** A corner pin whose corners follow the trackers of a video layer. */
interface CornerPinActions {
  /** Linking another layer, or none, forgets which tracker has which corner. */
  setCornerPinTrackerLayer: (layerId: string, effectId: string, trackedLayerId: string | null) => void
  setCornerPinTracker: (layerId: string, effectId: string, cornerId: CornerId, trackerId: string | null) => void
  setCornerPinMode: (layerId: string, effectId: string, mode: CornerPinMode) => void
  applyCornerPinMapping: (layerId: string, effectId: string, corners: Readonly<Record<string, string>>) => void
}

/**
 * Changes nothing when the effect is missing, of another kind or locked.
 */
function changeCornerPin(layerId: string, effectId: string, change: (effect: EffectInstance) => void) {
  changeLayer(layerId, (layer) => {
    const effect = layer.effects.find(({ id }) => id === effectId)
    if (effect?.effectId === CORNER_PIN_EFFECT_ID && !effect.locked) change(effect)
  })
}

export const cornerPinActions: CornerPinActions = {
  setCornerPinTrackerLayer: (layerId, effectId, trackedLayerId) =>
    changeCornerPin(layerId, effectId, (effect) => {
      // A layer can't be linked to itself, and choosing the same layer again must not reach the
      // lines below, which would empty its corners.
      if (trackedLayerId === layerId || trackedLayerId === (effect.cornerPinTracking?.layerId ?? null)) return
      if (trackedLayerId === null) delete effect.cornerPinTracking
      else effect.cornerPinTracking = { layerId: trackedLayerId, corners: {} }
    }),
  setCornerPinTracker: (layerId, effectId, cornerId, trackerId) =>
    changeCornerPin(layerId, effectId, ({ cornerPinTracking: link }) => {
      // Needs a linked layer first. A corner without a tracker counts as null, so clearing it
      // twice changes nothing.
      if (!link?.layerId || (link.corners[cornerId] ?? null) === trackerId) return
      if (trackerId === null) delete link.corners[cornerId]
      else link.corners[cornerId] = trackerId
    }),
  setCornerPinMode: (layerId, effectId, mode) =>
    changeCornerPin(layerId, effectId, (effect) => {
      if (mode === cornerPinModeOf(effect)) return
      if (mode === 'manual') delete effect.cornerPinMode
      else effect.cornerPinMode = mode
    }),
  applyCornerPinMapping: (layerId, effectId, corners) =>
    changeCornerPin(layerId, effectId, ({ cornerPinTracking: link }) => {
      // Replaces all corners at once, so those not in the new mapping lose their tracker.
      if (link?.layerId) link.corners = { ...corners }
    }),
}
