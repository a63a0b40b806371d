import { lastFrameTime } from '../../document/evaluation/frame-index.ts'
import type { Composition, WorkArea } from '../../document/records/document-types.ts'
import { findComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'

// These work on the working copy of an updater. They never commit.

/** To be called before another composition becomes active. */
export function rememberCompTime(draft: EditorStoreState): void {
  if (Number.isFinite(draft.currentTime)) draft.compTimes[draft.project.activeCompId] = draft.currentTime
}

/** Where a playhead that is sent to a time comes to stand. */
export function clampToFrames({ duration, fps }: Composition, time: number): number {
  return Math.min(lastFrameTime(duration, fps), Math.max(0, time))
}

export function restoredCompTime(draft: EditorStoreState, comp: Composition | null): number {
  return comp && Object.hasOwn(draft.compTimes, comp.id) ? clampToFrames(comp, draft.compTimes[comp.id]!) : 0
}

/** Gives the active composition its own playhead, when another one was active until now. */
export function exchangeCompTimes(draft: EditorStoreState, leftCompId: string): void {
  const { activeCompId } = draft.project
  if (activeCompId === leftCompId) return
  draft.compTimes[leftCompId] = draft.currentTime
  draft.currentTime = restoredCompTime(draft, findComp(draft.project, activeCompId))
}

/** Keeps the playhead within the composition, when that is the active one. */
export function clampTimeToComp(draft: EditorStoreState, compId: string): void {
  const comp = compId === draft.project.activeCompId ? findComp(draft.project, compId) : null
  if (!comp) return
  draft.currentTime = clampToFrames(comp, draft.currentTime)
}

/** At least a frame long. */
export function workAreaWithin({ fps, duration }: { fps: number; duration: number }, area: WorkArea): WorkArea {
  const frame = Math.min(1 / fps, duration)
  const start = Math.min(duration - frame, Math.max(0, area.start))
  return { start, end: Math.max(start + frame, Math.min(area.end, duration)) }
}

/** A work area that reaches beyond a shortened composition could not be rendered. One that lies beyond its end is given up. */
export function clampWorkAreaToComp(draft: EditorStoreState, compId: string): void {
  const comp = findComp(draft.project, compId)
  const area = Object.hasOwn(draft.workAreas, compId) ? draft.workAreas[compId] : null
  if (!comp || !area || area.end <= comp.duration) return
  if (area.start < comp.duration) draft.workAreas[compId] = workAreaWithin(comp, area)
  else delete draft.workAreas[compId]
  mirrorWorkAreas(draft)
}

/** Writes the work areas into the project, which keeps them when it is saved. */
export function mirrorWorkAreas(draft: EditorStoreState): void {
  const areas = Object.entries(draft.workAreas).flatMap(([compId, area]) =>
    area ? [[compId, { start: area.start, end: area.end }] as const] : [],
  )
  const { project } = draft
  if (areas.length > 0) project.uiState = { ...project.uiState, workAreas: Object.fromEntries(areas) }
  else if (project.uiState?.workAreas) delete project.uiState.workAreas
}
