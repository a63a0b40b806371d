import type { Project } from '../../document/records/document-types.ts'
import { plainRecord } from './working-copy.ts'

type PanelExpansion = Readonly<Record<string, boolean>>

/**
 * Opens and closes the rows of copies like those of their sources. Panels keep this under keys that contain the ids of
 * layers and effects. `newIds` leads from the sources to the copies; `source` is the state when they were copied.
 */
export function copyPanelExpansion(
  project: Project,
  newIds: ReadonlyMap<string, string>,
  source: PanelExpansion = plainRecord(project.uiState?.panelExpansion ?? {}),
): void {
  const present = plainRecord(project.uiState?.panelExpansion ?? {})
  const added: Record<string, boolean> = {}
  for (const [key, isExpanded] of Object.entries(source)) {
    let newKey = key
    for (const [from, to] of newIds) if (newKey.includes(from)) newKey = newKey.replaceAll(from, () => to)
    if (newKey !== key && !Object.hasOwn(present, newKey)) added[newKey] = isExpanded
  }
  if (Object.keys(added).length === 0) return
  project.uiState = { ...project.uiState, panelExpansion: { ...present, ...added } }
}
