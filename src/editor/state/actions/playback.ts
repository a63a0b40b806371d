import { clampTimeToComp, rememberCompTime, restoredCompTime } from '../comp-times.ts'
import { changeDocumentWithoutUndo } from '../document-commit.ts'
import { findComp, getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { leaveMaskEditing } from '../selection-cleanup.ts'
import { getState, setState } from '../store-state.ts'
import { snapToCompFrame } from '../time-functions.ts'

interface PlaybackActions {
  /** Moves the playhead, at most to the last frame. */
  setTime: (seconds: number) => void
  setPlaying: (isPlaying: boolean) => void
  setActiveComp: (compId: string) => void
  /** Shows a composition, at a time or where its playhead was. */
  openComp: (compId: string, time?: number) => void
  /** Closes a composition's tab. The last one stays. */
  closeComp: (compId: string) => void
}

function setTime(seconds: number) {
  if (Number.isNaN(seconds)) return
  setState((draft) => {
    draft.currentTime = seconds
    clampTimeToComp(draft, draft.project.activeCompId)
  })
}

function setPlaying(isPlaying: boolean) {
  const { project, workAreas, currentTime } = getState()
  const comp = getActiveComp(project)
  const area = comp && workAreas[comp.id]
  const start = Math.max(0, area?.start ?? 0)
  const isOutside = area && (currentTime < start || currentTime >= Math.min(area.end, comp.duration))
  setState({ isPlaying, ...(isPlaying && isOutside && { currentTime: start }) })
}

/** Makes a composition the active one in the working copy, with nothing selected and its playhead where it was. */
export function showComp(draft: EditorStoreState, compId: string) {
  draft.project.activeCompId = compId
  if (draft.selectedLayerIds.length > 0) draft.selectedLayerIds = []
  if (draft.selectedKeyframes.length > 0) draft.selectedKeyframes = []
  if (draft.selectedEffectIds.length > 0) draft.selectedEffectIds = []
  if (draft.selectedPropertyRows.length > 0) draft.selectedPropertyRows = []
  leaveMaskEditing(draft)
  draft.currentTime = restoredCompTime(draft, findComp(draft.project, compId))
}

function openComp(compId: string, time?: number) {
  if (!findComp(getState().project, compId)) return
  changeDocumentWithoutUndo((draft) => {
    rememberCompTime(draft)
    if (!draft.openCompIds.includes(compId)) draft.openCompIds.push(compId)
    showComp(draft, compId)
    const comp = findComp(draft.project, compId)
    if (comp && time !== undefined && Number.isFinite(time)) draft.currentTime = snapToCompFrame(comp, time)
    clampTimeToComp(draft, compId)
    draft.compTimes[compId] = draft.currentTime
  })
}

function closeComp(compId: string) {
  if (getState().openCompIds.length <= 1) return
  setState((draft) => {
    rememberCompTime(draft)
    draft.openCompIds = draft.openCompIds.filter((id) => id !== compId)
    if (draft.project.activeCompId === compId) showComp(draft, draft.openCompIds.at(-1)!)
  })
}

export const playbackActions: PlaybackActions = {
  setTime,
  setPlaying,
  setActiveComp: (compId) => openComp(compId),
  openComp,
  closeComp,
}
