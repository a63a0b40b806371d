import type { AnimatedProperty } from './property-types.ts'
import type { Vec2 } from './value-types.ts'

/** How the frames of a film or an image sequence are counted. */
export interface FrameCount {
  /** The mean where the rate varies. */
  fps: number
  /** When each frame begins, in seconds. Only for films in which their number doesn't tell. */
  frameTimes?: number[]
}

/** A tracked position in source pixels. */
export interface TrackSample {
  x: number
  y: number
  ok: boolean
  /** Match score, 0 to 1. */
  c?: number
  /** 1 when placed by hand. */
  m?: 1
  /** 1 when found before the tracker's settings were changed, while others were found since. */
  old?: 1
}

export interface Tracker {
  id: string
  name: string
  color?: string
  point: Vec2
  trackSize: number
  searchSize: Vec2
  confidence: number
  quality: 'low' | 'medium' | 'high'
  /** Smoothing passes, 0 to 100. */
  smooth?: number
  /** By source frame number, written in decimal. */
  samples: Record<string, TrackSample>
  rev: number
  samplesRev: number
}

export interface StabilizeSettings {
  enabled: boolean
  type: 'position' | 'position-rotation' | 'position-rotation-scale'
  axes: 'both' | 'horizontal' | 'vertical'
  positionTrackerId: string | null
  rotationTrackerId: string | null
  scaleTrackerId: string | null
  /** A source frame. */
  referenceFrame: number
  strength?: AnimatedProperty<number>
  scaleToFit?: boolean
}

export type Triple = [number, number, number]

export interface SolvedCameraFrame {
  /** Axis-angle vector of the world-to-camera rotation, in radians. */
  rot: Triple
  center: Triple
  /** Pixels. */
  focal: number
  solved: boolean
}

export interface SolvedTrackPoint {
  id: number
  pos: Triple
  error: number
  first: number
  last: number
}

/** A surface through chosen points of a solve, in whose middle a scene gets its origin. */
export interface OriginPlane {
  position: Triple
  /** Two directions in the surface and its normal, which points away from the camera. */
  axes: [Triple, Triple, Triple]
  size: number
  /** Of the solve's frames, the one on which the surface was chosen. */
  frame: number
  pointIds: number[]
}

/** Where a scene that was built on a solve has the solved world. */
export interface SceneSpace {
  /** What lies in the middle of the composition, at `middle`. */
  origin: Triple
  middle: Triple
  /** The composition's directions in the solved world. */
  axes: [Triple, Triple, Triple]
  /** Pixels in a unit of the solved world. */
  unit: number
}

/** What the keyframes of a scene's camera were made from. */
export interface ShownFootage {
  /** Seconds of the composition. */
  from: number
  until: number
  /** Another number as soon as the footage is shown at other times or in another place. */
  mark: number
}

export interface CameraTrack extends FrameCount {
  startFrame: number
  size: [number, number]
  method: string
  turbo?: boolean
  methodUsed: 'tripodPan' | 'mostlyFlat' | 'typical'
  averageError: number
  frames: SolvedCameraFrame[]
  points: SolvedTrackPoint[]
  origin?: OriginPlane
  /** Holds as long as the composition has that camera. */
  scene?: SceneSpace & { cameraId: string; shown?: ShownFootage }
}

/** Point trackers or a camera solve of a video layer, never both. */
export interface VideoTracking extends FrameCount {
  timebase?: 'source'
  sourceSize?: Vec2
  trackers: Tracker[]
  stabilize?: StabilizeSettings
  camera?: CameraTrack
}

export type TrackerParentMode = 'position' | 'position-rotation' | 'position-rotation-scale'

/** What a layer that is parented to a tracker follows. A second tracker gives rotation and scale. */
export interface TrackerRef {
  trackerId: string
  /** Absent means position. */
  mode?: TrackerParentMode
  secondaryTrackerId?: string | null
}
