import type { Composition } from '../../document/records/document-types.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'
import { folderAncestors, MAX_FOLDER_DEPTH } from '../state/layers/folders.ts'
import { setSelectionScope } from '../state/selection-scope.ts'
import { runInUndoBatch } from '../state/undo-history.ts'
import { endHover } from './hover-state.ts'
import {
  expandFolder,
  isFolderExpanded,
  ProjectPanelStore,
  selectCopies,
  selectItems,
  startRenaming,
} from './panel-state.ts'
import { buildProjectItemList, newFolderParent, type ProjectItem } from './project-items.ts'

export function visibleItems(): ProjectItem[] {
  return buildProjectItemList(editorStore.getState().project, isFolderExpanded, ProjectPanelStore.get().search)
}

/** In the order in which they were selected. */
export function selectedItems(items = visibleItems()): ProjectItem[] {
  return ProjectPanelStore.get().selectedIds.flatMap((id) => items.find((item) => item.id === id) ?? [])
}

/** Layers go with what they show, most of them where the user doesn't see it. */
function tellOfRemovedLayers(before: readonly Composition[], after: readonly Composition[]) {
  const earlier = new Map(before.map(({ id, layers }) => [id, layers.length]))
  const removed = after.map(({ id, layers }) => (earlier.get(id) ?? 0) - layers.length).filter((count) => count > 0)
  const total = removed.reduce((sum, count) => sum + count, 0)
  if (total === 0) return
  const layers = total === 1 ? 'A layer that used it was' : `${total} layers that used it were`
  const places = removed.length === 1 ? '1 composition' : `${removed.length} compositions`
  showStatusMessage(`${layers} removed from ${places}. Undo brings all of it back.`, 'info', 8000)
}

/** The last composition stays. */
export function deleteProjectItems(items: readonly ProjectItem[]): void {
  endHover()
  const { deleteComp, deleteFolder, removeAsset, project } = editorStore.getState()
  runInUndoBatch(() => {
    for (const { id, kind } of items) {
      if (kind === 'folder') deleteFolder(id)
      else if (kind === 'asset') removeAsset(id)
      else if (editorStore.getState().project.compositions.length > 1) deleteComp(id)
    }
  })
  tellOfRemovedLayers(project.compositions, editorStore.getState().project.compositions)
  // For when undo brings them back: a name that is typed for one would run as shortcuts.
  selectItems(items.map(({ id }) => id))
}

/** Keys such as Delete then mean what is selected in the composition, no longer the item that led there. */
export function openComposition(compId: string): void {
  editorStore.getState().openComp(compId)
  setSelectionScope('layers')
}

/** The next key means the copies, so that they can be named or deleted. Answers whether there was any composition. */
export function duplicateCompositions(items: readonly ProjectItem[]): boolean {
  const comps = items.filter(({ kind }) => kind === 'comp')
  if (comps.length === 0) return false
  selectCopies(runInUndoBatch(() => comps.map(({ id }) => editorStore.getState().duplicateComp(id))))
  setSelectionScope('files')
  return true
}

export function renameItem({ id, kind }: ProjectItem, name: string): void {
  startRenaming(null)
  if (name.trim() === '') return
  const { renameComp, renameAsset, renameFolder } = editorStore.getState()
  const rename = { comp: renameComp, asset: renameAsset, folder: renameFolder }[kind]
  rename(id, name)
}

export function canCreateFolder(parentId: string | null): boolean {
  const { folders = [] } = editorStore.getState().project
  return folderAncestors(folders, parentId).length < MAX_FOLDER_DEPTH
}

export const parentOfNewFolder = (selected: readonly ProjectItem[]): string | null =>
  newFolderParent(selected, editorStore.getState().project.folders ?? [])

/** Makes a folder, moves the selected compositions and media into it, and lets the user name it. */
export function createFolderFromSelection(parentId?: string): void {
  const selected = selectedItems()
  const parent = parentId ?? parentOfNewFolder(selected)
  if (!canCreateFolder(parent)) return
  const moved = selected.filter(({ kind }) => kind !== 'folder').map(({ id }) => id)
  const folderId = runInUndoBatch(() => {
    const { createFolder, moveItemsToFolder } = editorStore.getState()
    const id = createFolder(undefined, parent)
    if (id && moved.length > 0 && parentId === undefined) moveItemsToFolder(moved, id)
    return id
  })
  if (!folderId) return
  const { folders = [] } = editorStore.getState().project
  for (const { id } of folderAncestors(folders, folderId)) expandFolder(id)
  selectItems([folderId])
  startRenaming(folderId)
}
