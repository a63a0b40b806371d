import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isPreviewActive, isPreviewChange } from '../../state/previews.ts'
import { showStatusMessage } from './status-message.ts'

interface SavedFileState {
  /** Null for a document that was never saved. */
  fileName: string | null
  filePath: string | null
  /** The document's version when it was last opened or saved. */
  savedVersion: number
}

const store = createStore<SavedFileState>({ fileName: null, filePath: null, savedVersion: 0 })
/** The file holds a choice that was only being tried out. */
let hasSavedPreview = false

/** The file of the open document. */
export const SavedFileStore: ReadableStore<SavedFileState> & {
  /** Without a path the known one stays. */
  readonly markSaved: (fileName: string, version: number, filePath?: string | null) => void
  /** For a new, restored or startup project. */
  readonly resetSavedFile: (version: number) => void
} = {
  ...store,
  markSaved(fileName, savedVersion, filePath) {
    hasSavedPreview = isPreviewActive()
    store.set({ fileName, savedVersion, ...(filePath !== undefined && { filePath }) })
  },
  resetSavedFile: (savedVersion) => store.set({ fileName: null, filePath: null, savedVersion }),
}

export function hasUnsavedChanges(): boolean {
  return editorStore.getState().docVersion > store.get().savedVersion
}

/** Records a save and tells the user. The file isn't that of a project which was opened while this one was written. */
export function markProjectSaved(
  { id }: Pick<Project, 'id'>,
  fileName: string,
  version: number,
  filePath?: string | null,
): void {
  if (editorStore.getState().project.id === id) SavedFileStore.markSaved(fileName, version, filePath)
  showStatusMessage(`Saved ${fileName}`)
}

/** "My Comp #2" becomes "my-comp-2.qvel". */
export function defaultProjectFileName(projectName: string): string {
  const stem = projectName.replace(/[^a-zA-Z0-9_-]+/g, '-').toLowerCase()
  return `${stem || 'project'}.qvel`
}

/**
 * Undo can bring back the project that was open before. Saving it must not write over the file of the other one, so
 * the document loses its file whenever it becomes another project. Whoever opens a file marks it as saved afterwards.
 * What is only tried out, and taken back, leaves a saved document saved.
 */
export function watchProjectChange(): () => void {
  return editorStore.subscribe(({ project, docVersion }, previous) => {
    if (project.id !== previous.project.id) store.set({ fileName: null, filePath: null })
    else if (isPreviewChange() && !hasSavedPreview && store.get().savedVersion === previous.docVersion) {
      store.set({ savedVersion: docVersion })
    }
  })
}
