import { layerPropertyAt, type PropertyUnit } from './layer-properties.ts'
import type { Layer } from './layer-types.ts'
import type { Tracker, TrackerRef, VideoTracking } from './tracking-types.ts'

/** Free angles in degrees, which no range holds. */
export function isAnglePath(path: string): boolean {
  return layerPropertyAt(path)?.isAngle === true
}

/** What stands behind a value in its field. */
export function propertyUnit(path: string): PropertyUnit | undefined {
  const isShare = /^effects\.[^.]+\.(?:completion|easingAmount)$/.test(path)
  return isShare ? '%' : layerPropertyAt(path)?.unit
}

// Tracked points are read like properties, by a path, but hold no keys: "tracking.<tracker id>.point".

/** In place of a tracker id: the reference point of the layer itself. */
const LAYER_POINT_ID = '__layer'

export function trackPointPath(trackerId: string): string {
  return `tracking.${trackerId}.point`
}

const LAYER_POINT_PATH = trackPointPath(LAYER_POINT_ID)

export function isLayerTrackPointPath(path: string): boolean {
  return path === LAYER_POINT_PATH
}

export function trackerIdFromPath(path: string): string | null {
  if (!path.startsWith('tracking.')) return null
  const [, id, last, ...rest] = path.split('.')
  return id && id !== LAYER_POINT_ID && last === 'point' && rest.length === 0 ? id : null
}

export function isTrackPointPath(path: string): boolean {
  return isLayerTrackPointPath(path) || trackerIdFromPath(path) !== null
}

/** The tracking of a video layer, unless it has no trackers. */
export function videoTrackingOf(layer: Layer): VideoTracking | undefined {
  const tracking = layer.props.type === 'video' ? layer.props.video.tracking : undefined
  return tracking?.trackers?.length ? tracking : undefined
}

export function videoTrackers(layer: Layer): readonly Tracker[] {
  return videoTrackingOf(layer)?.trackers ?? []
}

export function trackerForPath(layer: Layer, path: string): Tracker | null {
  const trackerId = trackerIdFromPath(path)
  return (trackerId !== null && videoTrackers(layer).find(({ id }) => id === trackerId)) || null
}

export function trackerParentOf(layer: Layer): TrackerRef | null {
  const { parentTrackerId: trackerId } = layer
  if (!trackerId || !layer.parentId) return null
  const { parentTrackerMode: mode, parentTrackerId2: secondary } = layer
  return mode && mode !== 'position' && secondary && secondary !== trackerId
    ? { trackerId, mode, secondaryTrackerId: secondary }
    : { trackerId, mode: 'position', secondaryTrackerId: null }
}

export function sameTrackerParent(a: TrackerRef | null, b: TrackerRef | null): boolean {
  if (!a || !b) return a === b
  const mode = a.mode ?? 'position'
  if (a.trackerId !== b.trackerId || mode !== (b.mode ?? 'position')) return false
  return mode === 'position' || (a.secondaryTrackerId ?? null) === (b.secondaryTrackerId ?? null)
}
