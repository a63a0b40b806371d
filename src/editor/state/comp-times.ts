import type { Composition } from '../../document/records/document-types.ts'
import { findComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'
import { clampToCompDuration, lastFrameTime } from './time-functions.ts'

// These work on the working copy of an updater. They never commit.

/** To be called before another composition becomes active. */
export function rememberCompTime(draft: EditorStoreState): void {
  if (Number.isFinite(draft.currentTime)) draft.compTimes[draft.project.activeCompId] = draft.currentTime
}

export function restoredCompTime(draft: EditorStoreState, comp: Composition | null): number {
  return comp && Object.hasOwn(draft.compTimes, comp.id) ? clampToCompDuration(comp, draft.compTimes[comp.id]!) : 0
}

/** Keeps the playhead within the composition, when that is the active one. */
export function clampTimeToComp(draft: EditorStoreState, compId: string): void {
  const comp = compId === draft.project.activeCompId ? findComp(draft.project, compId) : null
  if (!comp) return
  draft.currentTime = Math.min(lastFrameTime(comp.duration, comp.fps), Math.max(0, draft.currentTime))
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
