import { createProject } from '../../../document/layers/layer-factory.ts'
import type { Project, WorkArea } from '../../../document/records/document-types.ts'
import { workAreaWithin } from '../comp-times.ts'
import { changeDocumentWithoutUndo, replaceDocument } from '../document-commit.ts'
import { findComp } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { forgetNewLayerStyles } from '../new-layer-styles.ts'
import { getState } from '../store-state.ts'
import { NO_PICK } from './pickers.ts'

interface ProjectSessionActions {
  /** Opens another document. The steps of the one before stay in the history. */
  setProject: (project: Project) => void
  /** Opens an empty document, which undo takes back. */
  newProject: () => void
  /** `key` is chosen by the panel, such as "project-folder:" and the folder's id. */
  setPanelExpansion: (key: string, isExpanded: boolean) => void
  /** 0 to 1. */
  setPreviewVolume: (volume: number) => void
}

/** The stored work areas of compositions that exist, within their duration and at least a frame long. */
function restoredWorkAreas({ compositions, uiState }: Project): Record<string, WorkArea> {
  const areas = Object.entries(uiState?.workAreas ?? {}).flatMap(([compId, area]) => {
    const comp = compositions.find(({ id }) => id === compId)
    return comp && area ? [[compId, workAreaWithin(comp, area)] as const] : []
  })
  return Object.fromEntries(areas)
}

function openedWith(project: Project): Partial<EditorStoreState> {
  return {
    project,
    selectedLayerIds: [],
    selectedKeyframes: [],
    ...NO_PICK,
    currentTime: 0,
    openCompIds: [findComp(project, project.activeCompId)?.id ?? project.compositions[0]?.id ?? project.activeCompId],
    compTimes: {},
    workAreas: restoredWorkAreas(project),
  }
}

function setProject(project: Project) {
  replaceDocument({
    ...openedWith(project),
    previewResolution: Math.min(getState().previewResolution, 0.25),
  })
}

function newProject() {
  forgetNewLayerStyles()
  replaceDocument({ ...openedWith(createProject()), previewResolution: 1 }, { isUndoable: true })
}

function setPanelExpansion(key: string, isExpanded: boolean) {
  const expansion = getState().project.uiState?.panelExpansion
  if (expansion && Object.hasOwn(expansion, key) && expansion[key] === isExpanded) return
  changeDocumentWithoutUndo(({ project }) => {
    project.uiState = { ...project.uiState, panelExpansion: { ...expansion, [key]: isExpanded } }
  })
}

function setPreviewVolume(volume: number) {
  const previewVolume = Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 1
  if ((getState().project.uiState?.previewVolume ?? 1) === previewVolume) return
  changeDocumentWithoutUndo(({ project }) => {
    project.uiState = { ...project.uiState, previewVolume }
  })
}

export const projectSessionActions: ProjectSessionActions = {
  setProject,
  newProject,
  setPanelExpansion,
  setPreviewVolume,
}
