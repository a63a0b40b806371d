import { lastFrameTime } from '../../document/evaluation/frame-index.ts'
import type { Composition } from '../../document/records/document-types.ts'
import { findComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'

// These work on the working copy of an updater. They never commit.

/** To be called before another composition becomes active. */
export function rememberCompTime(draft: EditorStoreState): void {
  if (Number.isFinite(draft.currentTime)) draft.compTimes[draft.project.activeCompId] = draft.currentTime
}

function clampToFrames({ duration, fps }: Composition, time: number): number {
  return Math.min(lastFrameTime(duration, fps), Math.max(0, time))
}

export function restoredCompTime(draft: EditorStoreState, comp: Composition | null): number {
  return comp && Object.hasOwn(draft.compTimes, comp.id) ? clampToFrames(comp, draft.compTimes[comp.id]!) : 0
}

/** Keeps the playhead within the composition, when that is the active one. */
export function clampTimeToComp(draft: EditorStoreState, compId: string): void {
  const comp = compId === draft.project.activeCompId ? findComp(draft.project, compId) : null
  if (!comp) return
  draft.currentTime = clampToFrames(comp, draft.currentTime)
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
