import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import { editorStore } from '../state/editor-store.ts'
import { foldersToReveal } from './project-items.ts'

interface ProjectPanelState {
  /** In the order in which they were chosen; ranges and arrow keys start from the last. */
  selectedIds: readonly string[]
  search: string
  renamingId: string | null
  draggedIds: readonly string[]
  /** The folder that takes what is dragged. */
  dropFolderId: string | null
  isImporting: boolean
}

const INITIAL: ProjectPanelState = {
  selectedIds: [],
  search: '',
  renamingId: null,
  draggedIds: [],
  dropFolderId: null,
  isImporting: false,
}

const store = createStore(INITIAL)

/** What belongs to the panel and not to the document. */
export const ProjectPanelStore: ReadableStore<ProjectPanelState> = store

export const resetProjectPanel = (): void => store.set(({ isImporting }) => ({ ...INITIAL, isImporting }))
export const selectItems = (selectedIds: readonly string[]): void =>
  store.set({ selectedIds: [...new Set(selectedIds)] })

/** Copies that were selected in place of what they were made from. */
let copied: { originals: readonly string[]; copies: readonly string[] } | null = null

export function selectCopies(ids: readonly string[]): void {
  const originals = store.get().selectedIds
  selectItems(ids)
  copied = { originals, copies: store.get().selectedIds }
}

/** Whether copies were just made, and nothing else was selected since. */
export const areCopiesSelected = (): boolean => store.get().selectedIds === copied?.copies

/** Where undo takes copies away, the next key means their originals, and after redo them again. Answers what ends it. */
export function followCopies(): () => void {
  return editorStore.subscribe(({ project }, earlier) => {
    if (!copied || project === earlier.project) return
    const { originals, copies } = copied
    const { selectedIds } = store.get()
    if (selectedIds !== originals && selectedIds !== copies) return
    const meant = project.compositions.some(({ id }) => copies.includes(id)) ? copies : originals
    if (selectedIds !== meant) store.set({ selectedIds: meant })
  })
}

export const searchItems = (search: string): void => store.set({ search })
export const startRenaming = (renamingId: string | null): void => store.set({ renamingId })
export const showDraggedItems = (draggedIds: readonly string[]): void => store.set({ draggedIds, dropFolderId: null })
export const showDropFolder = (dropFolderId: string | null): void => store.set({ dropFolderId })
export const setImporting = (isImporting: boolean): void => store.set({ isImporting })

const expansionKey = (folderId: string) => `project-folder:${folderId}`

export function isFolderExpanded(folderId: string): boolean {
  return editorStore.getState().project.uiState?.panelExpansion?.[expansionKey(folderId)] ?? false
}

export function expandFolder(folderId: string, isExpanded = true): void {
  if (isFolderExpanded(folderId) !== isExpanded) {
    editorStore.getState().setPanelExpansion(expansionKey(folderId), isExpanded)
  }
}

/** Answers whether the user has chosen or searched something in the panel since. */
export function watchPanel(): () => boolean {
  const { selectedIds, search } = store.get()
  return () => selectedIds !== store.get().selectedIds || search !== store.get().search
}

/** Shows and selects items, wherever they lie. */
export function revealProjectItems(itemIds: readonly string[]): void {
  for (const folderId of foldersToReveal(editorStore.getState().project, itemIds)) expandFolder(folderId)
  store.set({ search: '', selectedIds: [...new Set(itemIds)] })
}
