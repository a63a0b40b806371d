import { findComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
import { mapTimeBetweenComps } from '../state/nested-time.ts'

/** Shows a composition at the moment that the playhead stands at. */
export function openCompAtPlayhead(compId: string): void {
  const { project, currentTime, compTimes, openComp } = editorStore.getState()
  if (!findComp(project, compId)) return
  const { compositions, activeCompId } = project
  openComp(compId, mapTimeBetweenComps(compositions, activeCompId, compId, currentTime, compTimes) ?? undefined)
}
