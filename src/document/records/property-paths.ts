import type { Layer } from './layer-types.ts'
import type { Tracker, TrackerRef, VideoTracking } from './tracking-types.ts'

/** Free angles in degrees, which no range holds. */
export function isAnglePath(path: string): boolean {
  return (
    path === 'transform.rotation' ||
    path === 'transform.xRotation' ||
    path === 'transform.yRotation' ||
    path === 'props.shape.gradientOffset'
  )
}

export type PropertyUnit = '%' | '°' | 'dB' | 's'

const UNIT_OF_PATH: ReadonlyMap<string, PropertyUnit> = new Map([
  ['transform.scale', '%'],
  ['transform.opacity', '%'],
  ['transform.rotation', '°'],
  ['transform.orientation', '°'],
  ['transform.xRotation', '°'],
  ['transform.yRotation', '°'],
  ['props.video.opticalFlow.shutterAngle', '°'],
  ['props.camera.apertureRotation', '°'],
  ['props.shape.trimStart', '%'],
  ['props.shape.trimEnd', '%'],
  ['props.shape.taperStart', '%'],
  ['props.shape.taperEnd', '%'],
  ['props.shape.taperStartWidth', '%'],
  ['props.shape.taperEndWidth', '%'],
  ['props.shape.taperStartEase', '%'],
  ['props.shape.taperEndEase', '%'],
  ['props.video.tracking.stabilize.strength', '%'],
])

/** The member of a medium's sound and timing that a path names, whichever type of layer carries it. */
export function mediaMemberOf(path: string): 'volume' | 'bass' | 'treble' | 'timeRemap' | null {
  const member = /^props\.(?:audio|video|precomp)\.(volume|bass|treble|timeRemap)$/.exec(path)?.[1]
  return (member as 'volume' | 'bass' | 'treble' | 'timeRemap' | undefined) ?? null
}

/** What stands behind a value in its field. */
export function propertyUnit(path: string): PropertyUnit | undefined {
  const unit = UNIT_OF_PATH.get(path)
  if (unit) return unit
  const mediaMember = mediaMemberOf(path)
  if (mediaMember) return mediaMember === 'timeRemap' ? 's' : 'dB'
  return /^effects\.[^.]+\.(?:completion|easingAmount)$/.test(path) ? '%' : undefined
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
