import type { OriginPlane } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import {
  CameraAnalysisCanceled,
  CameraAnalysisRun,
  type CameraAnalysisOptions,
  type CameraAnalysisPhase,
} from '../../../tracking/camera-solver/camera-analysis-run.ts'
import { fitOriginPlane } from '../../../tracking/origin/origin-plane.ts'
import {
  nearestTrackPoints,
  projectSolvedPoints,
  solveFrameIndex,
  trackPointsInPolygon,
  type ProjectedPoint,
} from '../../../tracking/origin/solve-projection.ts'
import { errorMessageOf } from '../../services/feedback/error-dialog-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { TrackingSession } from './tracking-session.ts'
import {
  isBusy,
  isReady,
  NO_POINT_SELECTION,
  rangeOf,
  shownFrameOf,
  shownSolveOf,
  trackersOf,
  type TrackingState,
} from './tracking-state.ts'

export function canAnalyze(state: TrackingState): boolean {
  const { start, end } = rangeOf(state)
  return isReady(state) && end - start >= 2 && trackersOf(state).length === 0
}

/** Solves the camera of the whole range. The document changes only when that succeeds. */
export async function analyzeCamera(
  session: TrackingSession,
  settings: Pick<CameraAnalysisOptions, 'detail' | 'focal' | 'turbo'>,
): Promise<void> {
  const { state, store, layerId } = session
  const { reader } = state
  if (!reader || !canAnalyze(state)) return
  const { start: startFrame, end: endFrame } = rangeOf(state)
  const cameraRun = new CameraAnalysisRun()
  const before = { ...NO_POINT_SELECTION, isPlaying: false, cameraError: null, appliedOriginKey: null }
  store.set({ ...before, cameraRun, frame: startFrame, pickedMode: 'camera' })
  const onTracked = (_frame: number, livePoints: Float32Array) => store.set({ livePoints })
  const onPhase = (phase: CameraAnalysisPhase) =>
    phase.phase === 'tracking' ? session.showReadFrame(phase.frame, { phase }) : store.set({ phase })
  try {
    const source = { reader, fps: reader.fps, startFrame, endFrame }
    const solve = await cameraRun.run({ ...settings, ...source, method: 'auto', onTracked, onPhase })
    editorStore.getState().setCameraTrack(layerId, solve)
  } catch (error) {
    const isCanceled = error instanceof CameraAnalysisCanceled
    if (!isCanceled) store.set({ cameraError: errorMessageOf(error, 'Camera analysis failed') })
  }
  store.set({ cameraRun: null, livePoints: null, phase: null })
}

export function clearCameraTrack({ state, store, layerId }: TrackingSession): void {
  if (isBusy(state)) return
  const pickedMode = state.pickedMode === 'choose' ? 'choose' : 'camera'
  store.set({ ...NO_POINT_SELECTION, appliedOriginKey: null, cameraError: null, pickedMode })
  editorStore.getState().setCameraTrack(layerId, null)
}

/** The surface through these points, as seen on the current frame. */
export function planeThrough(state: TrackingState, pointIds: readonly number[]): OriginPlane | null {
  const solve = shownSolveOf(state)
  const index = solve && solveFrameIndex(solve, state.frame)
  return solve && index !== null ? fitOriginPlane(solve, pointIds, index) : null
}

const keyOf = (pointIds: readonly number[]) => pointIds.toSorted((a, b) => a - b).join()

/** Whether the stored origin was just set from the selected points. */
export function isOriginApplied({ tracking, selectedPointIds, appliedOriginKey }: TrackingState): boolean {
  const origin = tracking?.camera?.origin
  return (
    origin !== undefined && keyOf(selectedPointIds) === appliedOriginKey && keyOf(origin.pointIds) === appliedOriginKey
  )
}

export function setOrigin({ state, store, layerId }: TrackingSession): void {
  const { selectedPointIds, tracking } = state
  const origin = planeThrough(state, selectedPointIds)
  if (!origin || !tracking?.camera) return
  editorStore.getState().setCameraTrack(layerId, { ...tracking.camera, origin })
  store.set({ selectedPointIds, appliedOriginKey: keyOf(selectedPointIds) })
}

export function removeOrigin({ state, store, layerId }: TrackingSession): void {
  if (!state.tracking?.camera) return
  const { origin: _removed, ...solve } = state.tracking.camera
  editorStore.getState().setCameraTrack(layerId, solve)
  store.set({ appliedOriginKey: null })
}

function shownPoints(state: TrackingState): ProjectedPoint[] {
  const solve = shownSolveOf(state)
  return solve ? projectSolvedPoints(solve, shownFrameOf(state)) : []
}

/** Those inside an outline; for a single place, the three nearest. */
export function pickSolvedPoints({ state, store }: TrackingSession, outline: readonly Vec2[], isAdditive: boolean) {
  const points = shownPoints(state)
  const picked = outline.length === 1 ? nearestTrackPoints(points, outline[0]!) : trackPointsInPolygon(points, outline)
  const kept = isAdditive ? state.selectedPointIds : []
  store.set({ selectedPointIds: [...new Set([...kept, ...picked.map(({ id }) => id)])] })
}

/** Null when the pointer has left. */
export function hoverSolvedPoints({ state, store }: TrackingSession, at: Vec2 | null, radius: number): void {
  const nearest = at ? nearestTrackPoints(shownPoints(state), at) : []
  const ids = nearest.map(({ id }) => id)
  const hovered = nearest.find(({ x, y }) => Math.hypot(x - at!.x, y - at!.y) <= radius)
  const hoverPreviewIds = keyOf(ids) === keyOf(state.hoverPreviewIds) ? state.hoverPreviewIds : ids
  store.set({ hoverPreviewIds, hoveredPointId: hovered?.id ?? null })
}
