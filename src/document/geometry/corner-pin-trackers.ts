/*
 * Links the corners of a corner-pin effect to the trackers of one video layer. An effect instance
 * may hold a mode and a tracking record with a layer id and a tracker id per corner; the readers
 * fill in defaults, so an instance with neither counts as manual and unassigned. Trackers can be
 * offered for one corner at a time, or spread over all four by position. Nothing here changes an
 * instance; the caller stores what it gets.
 */
import type { Composition } from '../records/document-types.ts'
import type { CornerPinTracking, EffectInstance, Layer } from '../records/layer-types.ts'
import { videoTrackers, videoTrackingOf } from '../records/property-paths.ts'
import type { Tracker } from '../records/tracking-types.ts'

export const CORNER_PIN_EFFECT_ID = 'corner-pin'

export const CORNER_PIN_CORNERS = [
  { id: 'upperLeft', name: 'Upper Left' },
  { id: 'upperRight', name: 'Upper Right' },
  { id: 'lowerLeft', name: 'Lower Left' },
  { id: 'lowerRight', name: 'Lower Right' },
] as const
export type CornerId = (typeof CORNER_PIN_CORNERS)[number]['id']

/** Each mode keeps its own settings while the other is on. */
export const CORNER_PIN_MODES = [
  { mode: 'manual', label: 'Manual' },
  { mode: 'tracker', label: 'Video Tracker' },
] as const
export type CornerPinMode = (typeof CORNER_PIN_MODES)[number]['mode']

/**
 * One object shared by all instances without a record, hence read-only.
 */
const NO_TRACKING: Readonly<CornerPinTracking> = { layerId: null, corners: {} }

export function cornerPinModeOf(instance: EffectInstance): CornerPinMode {
  return instance.cornerPinMode ?? 'manual'
}

export function isPinnedToTrackers(instance: EffectInstance): boolean {
  return instance.effectId === CORNER_PIN_EFFECT_ID && cornerPinModeOf(instance) === 'tracker'
}

function cornerPinTrackingOf(instance: EffectInstance): Readonly<CornerPinTracking> {
  return instance.cornerPinTracking ?? NO_TRACKING
}

/** The video layer whose trackers drive the corners. */
export function cornerPinTrackedLayerId(instance: EffectInstance): string | null {
  return cornerPinTrackingOf(instance).layerId
}

export function cornerTrackerRef(
  instance: EffectInstance,
  cornerId: string,
): { layerId: string; trackerId: string } | null {
  const { layerId, corners } = cornerPinTrackingOf(instance)
  // Only own keys count, so an id such as `toString` can't pick up an inherited member.
  const trackerId = Object.hasOwn(corners, cornerId) ? corners[cornerId] : undefined
  return layerId && trackerId ? { layerId, trackerId } : null
}

export function assignedCornerCount(instance: EffectInstance): number {
  return CORNER_PIN_CORNERS.filter(({ id }) => cornerTrackerRef(instance, id)).length
}

/** The trackers that no other corner has. */
export function availableCornerTrackers(layer: Layer, instance: EffectInstance, cornerId: string): Tracker[] {
  const { corners } = cornerPinTrackingOf(instance)
  // The asked corner is left out, so its current tracker stays on offer.
  const taken = new Set(CORNER_PIN_CORNERS.filter(({ id }) => id !== cornerId).map(({ id }) => corners[id]))
  return videoTrackers(layer).filter(({ id }) => !taken.has(id))
}

export function trackableLayers(comp: Composition, excludeLayerId?: string): Layer[] {
  return comp.layers.filter((layer) => layer.id !== excludeLayerId && videoTrackingOf(layer) !== undefined)
}

/** Gives four trackers a corner each by where they lie; null for any other number. */
export function autoAssignCorners(layer: Layer): Record<CornerId, string> | null {
  const trackers = videoTrackers(layer)
  if (trackers.length !== 4) return null
  return cornersAroundCenter(trackers) ?? cornersInReadingOrder(trackers)
}

function cornersAroundCenter(trackers: readonly Tracker[]): Record<CornerId, string> | null {
  const centerX = trackers.reduce((sum, { point }) => sum + point.x, 0) / 4
  const centerY = trackers.reduce((sum, { point }) => sum + point.y, 0) / 4
  const corners: Partial<Record<CornerId, string>> = {}
  for (const { id, point } of trackers) {
    // A tracker level with the centre belongs to neither side, so the other method decides.
    if (point.x === centerX || point.y === centerY) return null
    corners[`${point.y < centerY ? 'upper' : 'lower'}${point.x < centerX ? 'Left' : 'Right'}`] = id
  }
  const { upperLeft, upperRight, lowerLeft, lowerRight } = corners
  // Two trackers in one quarter overwrite each other and leave another quarter empty. With (0,0),
  // (1,1), (10,0) and (0,10) the centre is (2.75, 2.75), the first two are both upper left, and
  // the result is null.
  return upperLeft && upperRight && lowerLeft && lowerRight ? { upperLeft, upperRight, lowerLeft, lowerRight } : null
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}

/** For trackers like those of a square that stands on its tip. */
function cornersInReadingOrder(trackers: readonly Tracker[]): Record<CornerId, string> {
  // Ties end at the id, so the order of the tracker list doesn't affect the result.
  const byX = (a: Tracker, b: Tracker) => a.point.x - b.point.x || compareText(a.id, b.id)
  // For (5,0), (10,5), (5,10) and (0,5) the upper pair is (5,0) and (0,5), so (0,5) becomes upper
  // left and (5,0) upper right; (5,10) becomes lower left and (10,5) lower right.
  const byY = trackers.toSorted((a, b) => a.point.y - b.point.y || byX(a, b))
  const [upperLeft, upperRight] = byY.slice(0, 2).sort(byX) as [Tracker, Tracker]
  const [lowerLeft, lowerRight] = byY.slice(2).sort(byX) as [Tracker, Tracker]
  return { upperLeft: upperLeft.id, upperRight: upperRight.id, lowerLeft: lowerLeft.id, lowerRight: lowerRight.id }
}
