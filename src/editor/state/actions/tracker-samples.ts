import { isPositiveFinite } from '../../../document/evaluation/frame-index.ts'
import type { FrameCount, Tracker, TrackSample, VideoTracking } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { conformTrackingTimebase, isCountedAlike } from '../../../tracking/tracking-timebase.ts'
import { changeDocument, changeDocumentWithoutUndo } from '../document-commit.ts'
import { findActiveLayer } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { getState } from '../store-state.ts'

/** Frames are those of the source. A tracking run is one undo step, which `snapshotBeforeTrackingRun` makes. */
interface TrackerSampleActions {
  /** Brings a video layer's tracking to the frames of its source. */
  prepareTracking: (layerId: string, source: FrameCount) => void
  setTrackerLabelColor: (layerId: string, trackerIds: readonly string[], color: string) => void
  /** Places a tracker by hand. */
  placeTrackerAtFrame: (layerId: string, trackerId: string, frame: number, point: Vec2) => void
  writeTrackerSamples: (layerId: string, trackerId: string, samples: Readonly<Record<number, TrackSample>>) => void
  clearTrackerSamples: (layerId: string, trackerIds: readonly string[]) => void
}

function trackingOf({ project }: EditorStoreState, layerId: string): VideoTracking | undefined {
  const props = findActiveLayer(project, layerId)?.props
  return props?.type === 'video' ? props.video.tracking : undefined
}

/** In a working copy, so that each tracker can be changed. */
function trackersOf(draft: EditorStoreState, layerId: string, trackerIds: readonly string[]): Tracker[] {
  return trackingOf(draft, layerId)?.trackers.filter(({ id }) => trackerIds.includes(id)) ?? []
}

/** Before samples are written: those that changed settings have made stale stay so until they are replaced. */
function acceptSamples(tracker: Tracker) {
  const rev = tracker.rev ?? 0
  if ((tracker.samplesRev ?? 0) === rev) return
  for (const sample of Object.values(tracker.samples)) if (sample.m !== 1) sample.old = 1
  tracker.samplesRev = rev
}

function prepareTracking(layerId: string, source: FrameCount) {
  if (!isPositiveFinite(source.fps)) return
  const tracking = trackingOf(getState(), layerId)
  if (tracking?.timebase === 'source' && isCountedAlike(tracking, source)) return
  changeDocumentWithoutUndo(({ project }) => {
    const props = findActiveLayer(project, layerId)?.props
    if (props?.type !== 'video') return
    props.video.tracking ??= { fps: source.fps, trackers: [] }
    conformTrackingTimebase(props.video.tracking, source)
  })
}

export const trackerSampleActions: TrackerSampleActions = {
  prepareTracking,
  setTrackerLabelColor: (layerId, trackerIds, color) =>
    changeDocument((draft) => {
      for (const tracker of trackersOf(draft, layerId, trackerIds)) tracker.color = color
    }),
  placeTrackerAtFrame: (layerId, trackerId, frame, point) =>
    changeDocument((draft) => {
      for (const tracker of trackersOf(draft, layerId, [trackerId])) {
        acceptSamples(tracker)
        tracker.point = { ...point }
        tracker.samples[frame] = { x: point.x, y: point.y, ok: true, c: 1, m: 1 }
      }
    }),
  writeTrackerSamples: (layerId, trackerId, samples) =>
    changeDocumentWithoutUndo((draft) => {
      for (const tracker of trackersOf(draft, layerId, [trackerId])) {
        acceptSamples(tracker)
        Object.assign(tracker.samples, samples)
      }
    }),
  clearTrackerSamples: (layerId, trackerIds) =>
    changeDocument((draft) => {
      for (const tracker of trackersOf(draft, layerId, trackerIds)) {
        if (Object.keys(tracker.samples).length > 0) tracker.samples = {}
        acceptSamples(tracker)
      }
    }),
}
