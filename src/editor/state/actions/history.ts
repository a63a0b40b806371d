import type { Project } from '../../../document/records/document-types.ts'
import { clampTimeToComp, exchangeCompTimes } from '../comp-times.ts'
import { replaceDocument } from '../document-commit.ts'
import { findActiveLayer, getActiveComp } from '../document-lookups.ts'
import type { EditorStoreState } from '../editor-store-types.ts'
import { endLayerStylePreview, endTextStylePreview, isCompSettingsPreviewActive } from '../previews.ts'
import { dropLockedFromSelection, sanitiseAfterHistoryJump } from '../selection-cleanup.ts'
import { getSelectionScope, setSelectionScope } from '../selection-scope.ts'
import { getState } from '../store-state.ts'
import {
  jumpInHistory,
  recordUndoSnapshot,
  revertUndoBatch,
  revertUndoStep,
  type UndoSnapshot,
} from '../undo-history.ts'
import { selectionActions } from './selection.ts'

interface HistoryActions {
  undo: () => void
  redo: () => void
  /** Takes back what the open batch has changed, such as a cancelled drag. What was imported meanwhile stays. */
  revertBatch: () => void
  /** The same for the newest step, if it leads back to this project. */
  revertStep: (before: Project) => void
  /** The analysis that follows writes its samples without undo steps of their own. */
  snapshotBeforeTrackingRun: () => void
}

type Expansion = Record<string, boolean>

function folderEntries(expansion: Expansion | undefined): [string, boolean][] {
  return Object.entries(expansion ?? {}).filter(([key]) => key.startsWith('project-folder:'))
}

/** Folders of the project panel stay as open as they are, whatever is undone. */
function withPresentFolders(restored: Project, present: Project): Project {
  const open = folderEntries(present.uiState?.panelExpansion)
  const expansion = restored.uiState?.panelExpansion
  const restoredFolders = folderEntries(expansion)
  const isSame = open.length === restoredFolders.length && open.every(([key, flag]) => expansion?.[key] === flag)
  if (isSame) return restored
  const others = Object.entries(expansion ?? {}).filter(([key]) => !key.startsWith('project-folder:'))
  return { ...restored, uiState: { ...restored.uiState, panelExpansion: Object.fromEntries([...others, ...open]) } }
}

function restore({ project, workAreas }: UndoSnapshot) {
  const present = getState().project
  const records = { project: withPresentFolders(project, present), workAreas }
  replaceDocument(records, { adjust: (draft) => fitToDocument(draft, present.activeCompId) })
}

function jump(direction: 'undo' | 'redo') {
  if (isCompSettingsPreviewActive()) return
  endTextStylePreview()
  endLayerStylePreview()
  const before = getState()
  const scope = getSelectionScope()
  const then = jumpInHistory(direction, before, restore)
  // The composition of the step comes into view, but keys go on meaning what is selected in the Project panel.
  if (scope === 'files') setSelectionScope('files')
  const { project, selectedLayerIds } = getState()
  if (!then || getSelectionScope() === 'files' || project.activeCompId !== before.project.activeCompId) return
  if (selectedLayerIds.length === 0 || before.selectedLayerIds === selectedByJump) {
    selectAgain(before, then.selectedLayerIds)
  }
  selectEffectsAgain(before, then.selectedEffectIds)
}

/** As long as these stay selected, redo may choose others. */
let selectedByJump: readonly string[] | null = null

/**
 * Layers that come back are selected. Where the selected ones have gone, as copies do, those from before the step are:
 * who types a name for one would press shortcuts.
 */
function selectAgain(before: EditorStoreState, selectedThen: readonly string[]) {
  const { project, selectedLayerIds } = getState()
  const comp = getActiveComp(project)
  if (!comp) return
  const known = new Set(getActiveComp(before.project)?.layers.map(({ id }) => id))
  const returned = comp.layers.flatMap(({ id }) => (known.has(id) ? [] : id))
  const areLost = selectedLayerIds.length < before.selectedLayerIds.length
  const remembered = areLost ? comp.layers.flatMap(({ id }) => (selectedThen.includes(id) ? id : [])) : []
  const meant = returned.length > 0 ? returned : remembered
  if (meant.length === 0) return
  selectionActions.selectLayers(meant)
  selectedByJump = getState().selectedLayerIds
}

/** A mask that was deleted and comes back is selected as it was then: the next Delete would take its layer. */
function selectEffectsAgain(before: EditorStoreState, selectedThen: readonly string[]) {
  const { project, selectedLayerIds } = getState()
  const returned = selectedLayerIds.flatMap((layerId) => {
    const earlier = findActiveLayer(before.project, layerId)?.effects
    const known = new Set(earlier?.map(({ id }) => id))
    const effects = (earlier && findActiveLayer(project, layerId)?.effects) ?? []
    return effects.flatMap(({ id }) => (selectedThen.includes(id) && !known.has(id) ? id : []))
  })
  if (returned.length > 0) selectionActions.selectEffects(returned)
}

function fitToDocument(draft: EditorStoreState, leftCompId: string) {
  sanitiseAfterHistoryJump(draft)
  dropLockedFromSelection(draft)
  exchangeCompTimes(draft, leftCompId)
  clampTimeToComp(draft, draft.project.activeCompId)
}

export const historyActions: HistoryActions = {
  undo: () => jump('undo'),
  redo: () => jump('redo'),
  revertBatch: () => revertUndoBatch(restore),
  revertStep: (before) => revertUndoStep(before, restore),
  snapshotBeforeTrackingRun: () => recordUndoSnapshot(getState()),
}
