import type { CameraTrack, Tracker, VideoTracking } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { CameraAnalysisPhase, CameraAnalysisRun } from '../../../tracking/camera-solver/camera-analysis-run.ts'
import type { TrackingFrameReader } from '../../../tracking/frames/tracking-frame-reader.ts'
import type { TrackingRange } from '../../../tracking/frames/tracking-range.ts'
import type { PointTrackRun, TrackProgress } from '../../../tracking/points/point-track-run.ts'
import { isCountedAlike } from '../../../tracking/tracking-timebase.ts'

type TrackingKind = 'point' | 'camera'
type TrackingMode = TrackingKind | 'choose'
/** "fit100" fits, but never enlarges. */
export type ViewerZoom = 'fit' | 'fit100' | number

/** What the Track Motion window knows while it is open. Frames and positions are those of the source. */
export interface TrackingState {
  /** The layer's own record, and the frames that the layer shows: null before the reader is ready, or for none. */
  tracking: VideoTracking | undefined
  range: TrackingRange | null
  /** Set once it is ready. */
  reader: TrackingFrameReader | null
  sourceError: string | null
  frame: number
  /** Rises when the reader's picture is the one to show. It may be another a moment later. */
  pictureTick: number
  isPlaying: boolean
  pickedMode: TrackingMode | null

  /** In the order in which they were selected. May name trackers that are gone. */
  selectedTrackerIds: readonly string[]
  anchorId: string | null
  renaming: { ids: readonly string[]; focusId: string; name: string } | null
  isDetecting: boolean
  pointRun: PointTrackRun | null
  progress: TrackProgress | null
  passError: string | null

  cameraRun: CameraAnalysisRun | null
  phase: CameraAnalysisPhase | null
  cameraError: string | null
  /** x and y of the features that the analysis follows. */
  livePoints: Float32Array | null
  selectedPointIds: readonly number[]
  hoveredPointId: number | null
  hoverPreviewIds: readonly number[]
  /** Names the points from which the origin was last set. */
  appliedOriginKey: string | null

  zoom: ViewerZoom
  fitScale: number
  /** Null for the middle of the picture. */
  viewCenter: Vec2 | null
  recenterTick: number
  isPathVisible: boolean
  /** Frames before and after the current one. */
  pathWindow: number
  closedSections: readonly string[]
}

export const NO_POINT_SELECTION = { selectedPointIds: [], hoveredPointId: null, hoverPreviewIds: [] } as const

export const INITIAL_TRACKING_STATE: TrackingState = {
  tracking: undefined,
  range: null,
  reader: null,
  sourceError: null,
  frame: 0,
  pictureTick: 0,
  isPlaying: false,
  pickedMode: null,
  selectedTrackerIds: [],
  anchorId: null,
  renaming: null,
  isDetecting: false,
  pointRun: null,
  progress: null,
  passError: null,
  cameraRun: null,
  phase: null,
  cameraError: null,
  livePoints: null,
  ...NO_POINT_SELECTION,
  appliedOriginKey: null,
  zoom: 'fit',
  fitScale: 1,
  viewCenter: null,
  recenterTick: 0,
  isPathVisible: false,
  pathWindow: 15,
  closedSections: [],
}

const NO_TRACKERS: readonly Tracker[] = []
const EMPTY_RANGE: TrackingRange = { start: 0, end: 0 }

export const trackersOf = ({ tracking }: TrackingState): readonly Tracker[] => tracking?.trackers ?? NO_TRACKERS
export const rangeOf = ({ range }: TrackingState): TrackingRange => range ?? EMPTY_RANGE
export const isBusy = ({ pointRun, cameraRun }: TrackingState): boolean => pointRun !== null || cameraRun !== null

/** Whether frames can be read. The layer's samples are then counted as these. */
export const isReady = (state: TrackingState): boolean => state.reader !== null && !isBusy(state)

/** The kind of tracking that the layer has, which rules out the other. */
export function lockedKindOf({ tracking }: TrackingState): TrackingKind | null {
  if (tracking?.camera) return 'camera'
  return tracking?.trackers.length ? 'point' : null
}

export function modeOf(state: TrackingState): TrackingMode {
  if (state.cameraRun) return 'camera'
  return state.pickedMode === 'choose' ? 'choose' : (lockedKindOf(state) ?? state.pickedMode ?? 'choose')
}

/** The trackers in the viewer. */
export const shownTrackersOf = (state: TrackingState): readonly Tracker[] =>
  modeOf(state) === 'point' ? trackersOf(state) : NO_TRACKERS

/** The solve in the viewer. One made at another rate doesn't fit the frames. */
export function shownSolveOf(state: TrackingState): CameraTrack | null {
  const { tracking, reader } = state
  const camera = tracking?.camera
  if (!camera || !reader || modeOf(state) !== 'camera' || state.cameraRun) return null
  return isCountedAlike(camera, reader) ? camera : null
}

export function selectedAmong(trackers: readonly Tracker[], selectedIds: readonly string[]): Tracker[] {
  return selectedIds.flatMap((selectedId) => trackers.find(({ id }) => id === selectedId) ?? [])
}

export const selectedTrackersOf = (state: TrackingState): Tracker[] =>
  selectedAmong(trackersOf(state), state.selectedTrackerIds)

/** The frame of the reader's picture, on which all that is drawn over it belongs. */
export function shownFrameOf({ reader, frame }: TrackingState): number {
  return reader && reader.frameIndex >= 0 ? reader.frameIndex : frame
}
