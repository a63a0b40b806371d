import { batchChanges } from '../../../base/observable-store.ts'
import { clampToRange } from '../../../tracking/frames/tracking-range.ts'
import { PointTrackRun, type TrackedSamples, type TrackProgress } from '../../../tracking/points/point-track-run.ts'
import { errorMessageOf } from '../../services/feedback/error-dialog-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { TrackingSession } from './tracking-session.ts'
import { isReady, rangeOf, selectedTrackersOf, trackersOf } from './tracking-state.ts'

/**
 * Tracks the selected trackers, or all, from the current frame over so many frames: backwards when negative, and at
 * most to the end of the range. One undo step.
 */
export async function trackPoints(session: TrackingSession, frames: number): Promise<void> {
  const { state, store, layerId } = session
  const { reader, frame: startFrame } = state
  const selected = selectedTrackersOf(state)
  const trackers = selected.length > 0 ? selected : trackersOf(state)
  const endFrame = clampToRange(startFrame + frames, rangeOf(state))
  if (!reader || !isReady(state) || trackers.length === 0 || endFrame === startFrame) return

  const { snapshotBeforeTrackingRun, writeTrackerSamples } = editorStore.getState()
  const pointRun = new PointTrackRun()
  const total = Math.abs(endFrame - startFrame)
  const onProgress = (progress: TrackProgress, found: TrackedSamples) => {
    batchChanges(() => found.forEach((samples, trackerId) => writeTrackerSamples(layerId, trackerId, samples)))
    session.showReadFrame(progress.frame, { progress })
  }
  const progress = { processed: 0, total, etaSeconds: null, frame: startFrame }
  store.set({ pointRun, progress, isPlaying: false, passError: null })
  snapshotBeforeTrackingRun()
  const passError = await pointRun.run({ reader, trackers, startFrame, endFrame, onProgress }).then(
    () => null,
    (error: unknown) => errorMessageOf(error, 'Tracking failed'),
  )
  store.set({ pointRun: null, progress: null, passError })
}
