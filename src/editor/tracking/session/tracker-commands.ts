import { trackerPositionAtFrame } from '../../../document/evaluation/tracker-samples.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { findCornerFeatures } from '../../../tracking/points/corner-features.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import type { TrackingSession } from './tracking-session.ts'
import { isBusy, isReady, selectedTrackersOf, trackersOf } from './tracking-state.ts'

type SelectMode = 'replace' | 'add' | 'toggle'
type ClickModifiers = Pick<MouseEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>

/** Sides of a tracker's two boxes, in pixels of the source. */
export const TRACK_SIZE = { min: 10, max: 200 }
export const searchSizeLimits = ({ trackSize }: Tracker) => ({ min: Math.max(20, trackSize), max: 600 })

const DETECTED_FEATURES = 16

/** Outlives the window, so that trackers can be taken to another layer. */
let trackerClipboard: readonly Tracker[] = []

export const idsOf = (trackers: readonly Tracker[]): string[] => trackers.map(({ id }) => id)

export function selectTrackers(session: TrackingSession, ids: readonly string[], mode: SelectMode = 'replace'): void {
  const before = session.state.selectedTrackerIds
  if (mode === 'replace') return session.store.set({ selectedTrackerIds: ids, anchorId: ids[0] ?? null })
  const kept = mode === 'add' ? before : before.filter((id) => !ids.includes(id))
  session.store.set({ selectedTrackerIds: [...kept, ...ids.filter((id) => !before.includes(id))] })
}

export function clickTracker(session: TrackingSession, id: string, keys: ClickModifiers): void {
  const all = idsOf(trackersOf(session.state))
  const [anchor, clicked] = [all.indexOf(session.state.anchorId ?? ''), all.indexOf(id)]
  if (keys.shiftKey && anchor >= 0) {
    session.store.set({ selectedTrackerIds: all.slice(Math.min(anchor, clicked), Math.max(anchor, clicked) + 1) })
    return
  }
  selectTrackers(session, [id], keys.ctrlKey || keys.metaKey ? 'toggle' : 'replace')
  session.store.set({ anchorId: id })
}

export function selectInverse(session: TrackingSession): void {
  const others = idsOf(trackersOf(session.state)).filter((id) => !session.state.selectedTrackerIds.includes(id))
  selectTrackers(session, others)
}

/** What is done to a selected tracker is done to all that are. */
function trackersWith({ state }: TrackingSession, trackerId: string): Tracker[] {
  const ids = state.selectedTrackerIds.includes(trackerId) ? state.selectedTrackerIds : [trackerId]
  return trackersOf(state).filter(({ id }) => ids.includes(id))
}

export function editTracker(session: TrackingSession, id: string, patchOf: (tracker: Tracker) => Partial<Tracker>) {
  const { updateTracker } = editorStore.getState()
  runInUndoBatch(() => {
    for (const tracker of trackersWith(session, id)) updateTracker(session.layerId, tracker.id, patchOf(tracker))
  })
}

export function colorTracker(session: TrackingSession, trackerId: string, color: string): void {
  if (isBusy(session.state)) return
  editorStore.getState().setTrackerLabelColor(session.layerId, idsOf(trackersWith(session, trackerId)), color)
}

export function clampToPicture({ x, y }: Vec2, { width, height }: { width: number; height: number }): Vec2 {
  return { x: Math.min(width, Math.max(0, x)), y: Math.min(height, Math.max(0, y)) }
}

/** By hand, on the current frame. */
export function placeTracker({ layerId, state }: TrackingSession, trackerId: string, point: Vec2): void {
  if (!state.reader || !isReady(state)) return
  editorStore.getState().placeTrackerAtFrame(layerId, trackerId, state.frame, clampToPicture(point, state.reader))
}

export function nudgeSelectedTrackers(session: TrackingSession, by: Vec2): void {
  session.store.set({ isPlaying: false })
  runInUndoBatch(() => {
    for (const tracker of selectedTrackersOf(session.state)) {
      const { x, y } = trackerPositionAtFrame(tracker, session.state.frame)
      placeTracker(session, tracker.id, { x: x + by.x, y: y + by.y })
    }
  })
}

function selectNew(session: TrackingSession, ids: readonly string[]) {
  const made = ids.filter(Boolean)
  if (made.length > 0) selectTrackers(session, made)
}

export function addTracker(session: TrackingSession): void {
  selectNew(session, [editorStore.getState().addTracker(session.layerId)])
}

export async function detectTrackFeatures(session: TrackingSession): Promise<void> {
  const { reader, frame, isDetecting } = session.state
  if (!reader || isDetecting || !isReady(session.state)) return
  session.store.set({ isDetecting: true })
  const picture = await reader.seekFrame(frame, reader.fps).catch(() => null)
  if (picture && isReady(session.state)) {
    const points = findCornerFeatures(picture, {
      maxCount: DETECTED_FEATURES,
      minDistance: Math.max(40, Math.min(reader.width, reader.height) / 12),
      avoid: trackersOf(session.state).map((tracker) => trackerPositionAtFrame(tracker, frame)),
    })
    const ids = runInUndoBatch(() => points.map((point) => editorStore.getState().addTracker(session.layerId, point)))
    selectNew(session, ids)
  }
  session.store.set({ isDetecting: false })
}

export function removeTrackers(session: TrackingSession, ids: readonly string[]): void {
  if (isBusy(session.state) || ids.length === 0) return
  // The list stays when its last tracker goes.
  session.store.set(({ selectedTrackerIds, pickedMode }) => ({
    selectedTrackerIds: selectedTrackerIds.filter((id) => !ids.includes(id)),
    pickedMode: pickedMode === 'choose' ? 'choose' : 'point',
  }))
  editorStore.getState().removeTrackers(session.layerId, ids)
}

/** The tracker after them is selected instead. */
export function deleteSelectedTrackers(session: TrackingSession): void {
  const all = idsOf(trackersOf(session.state))
  const selected = idsOf(selectedTrackersOf(session.state))
  if (selected.length === 0) return
  const isSelected = (id: string) => selected.includes(id)
  const next = all[all.findLastIndex(isSelected) + 1] ?? all.findLast((id) => !isSelected(id))
  removeTrackers(session, selected)
  selectTrackers(session, next ? [next] : [])
}

export function copySelectedTrackers({ state }: TrackingSession): void {
  const selected = selectedTrackersOf(state)
  if (selected.length > 0) trackerClipboard = selected
}

export function pasteTrackers(session: TrackingSession, trackers = trackerClipboard): void {
  selectNew(session, editorStore.getState().cloneTrackers(session.layerId, trackers))
}

export function beginRename(session: TrackingSession, { id, name }: Tracker): void {
  if (!isBusy(session.state))
    session.store.set({ renaming: { ids: idsOf(trackersWith(session, id)), focusId: id, name } })
}

export function endRename(session: TrackingSession, isCommitted: boolean): void {
  const { renaming } = session.state
  session.store.set({ renaming: null })
  if (!renaming || !isCommitted || isBusy(session.state)) return
  editorStore.getState().renameTrackers(session.layerId, renaming.ids, renaming.name)
}
