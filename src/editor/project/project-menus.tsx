import { openContextMenu, type ContextMenuItem } from '../kit/context-menu/context-menu-store.ts'
import { firePageEvent } from '../kit/page-events.ts'
import { shortcutLabel } from '../commands/shortcuts.ts'
import { editorStore } from '../state/editor-store.ts'
import {
  canCreateFolder,
  createFolderFromSelection,
  deleteProjectItems,
  duplicateCompositions,
  openComposition,
  parentOfNewFolder,
  selectedItems,
} from './item-actions.ts'
import { expandFolder, isFolderExpanded, ProjectPanelStore, selectItems, startRenaming } from './panel-state.ts'
import { openAssetColorSpace, openSequenceSettings } from './panel-windows.tsx'
import { openImportPicker, openReimportPicker } from './project-import.ts'
import { containingFolder, type ProjectItem } from './project-items.ts'
import { isEmptyPlan, planReduceProject, reduceProjectTo } from './reduce-project.ts'

type MenuEvent = Parameters<typeof openContextMenu>[0]

const SEPARATOR: ContextMenuItem = { type: 'separator' }
const store = () => editorStore.getState()

function duplicateItem(items: readonly ProjectItem[]): ContextMenuItem {
  return {
    label: 'Duplicate',
    shortcut: shortcutLabel('edit.duplicate'),
    onSelect: () => void duplicateCompositions(items),
  }
}

/** Of a line: for the whole selection when the line is part of it, else for the line alone. */
export function openProjectItemMenu(event: MenuEvent, item: ProjectItem): void {
  if (!ProjectPanelStore.get().selectedIds.includes(item.id)) selectItems([item.id])
  const items = selectedItems()
  const hasComps = items.some(({ kind }) => kind === 'comp')
  const own =
    items.length > 1
      ? hasComps
        ? [duplicateItem(items)]
        : []
      : [{ label: 'Rename', shortcut: 'Enter', onSelect: () => startRenaming(item.id) }, SEPARATOR, ...ownItems(item)]
  openContextMenu(event, [...own, ...sharedItems(items)])
}

function ownItems(item: ProjectItem): ContextMenuItem[] {
  if (item.kind === 'folder') return folderItems(item.id)
  return item.kind === 'comp' ? compositionItems(item) : assetItems(item)
}

function folderItems(folderId: string): ContextMenuItem[] {
  const isOpen = isFolderExpanded(folderId)
  return [
    { label: isOpen ? 'Collapse' : 'Expand', onSelect: () => expandFolder(folderId, !isOpen) },
    {
      label: 'New Subfolder',
      disabled: !canCreateFolder(folderId),
      onSelect: () => createFolderFromSelection(folderId),
    },
  ]
}

function compositionItems(item: Extract<ProjectItem, { kind: 'comp' }>): ContextMenuItem[] {
  const isActive = store().project.activeCompId === item.id
  const edit: ContextMenuItem = {
    label: 'Edit',
    ...(isActive && { shortcut: shortcutLabel('file.compSettings') }),
    onSelect: () => firePageEvent('quorvel:open-comp-settings', item.id),
  }
  return [
    edit,
    { label: 'Open Composition', onSelect: () => openComposition(item.id) },
    { label: 'Add to Current Comp', disabled: isActive, onSelect: () => void store().addCompAsLayer(item.id) },
    duplicateItem([item]),
  ]
}

function assetItems({ id, record }: Extract<ProjectItem, { kind: 'asset' }>): ContextMenuItem[] {
  const { type, name, duration, sequence } = record
  const add: ContextMenuItem = {
    label: 'Add to Current Comp',
    onSelect: () => void store().addLayer(type, { assetId: id, name, assetDuration: duration }),
  }
  const reimport: ContextMenuItem = {
    label: sequence ? 'Reimport Frames…' : 'Reimport from File…',
    onSelect: () => openReimportPicker(id),
  }
  const settings: ContextMenuItem = { label: 'Sequence Settings…', onSelect: () => openSequenceSettings(id) }
  const isManaged = store().project.colorManagement?.enabled === true && type !== 'audio'
  const colorSpace: ContextMenuItem = { label: 'Color Space…', onSelect: () => openAssetColorSpace(id) }
  return [add, reimport, ...(sequence ? [settings] : []), ...(isManaged ? [colorSpace] : [])]
}

function sharedItems(items: readonly ProjectItem[]): ContextMenuItem[] {
  const { project } = store()
  const ids = items.map(({ id }) => id)
  const compIds = items.filter(({ kind }) => kind === 'comp').map(({ id }) => id)
  const isInFolder = items.some((item) => containingFolder(item, project.folders ?? []) !== null)
  const isLastComp = items.length === 1 && compIds.length === 1 && project.compositions.length <= 1
  const reduce: ContextMenuItem[] = [
    SEPARATOR,
    {
      label: 'Reduce Project',
      disabled: isEmptyPlan(planReduceProject(project, compIds)),
      onSelect: () => reduceProjectTo(compIds),
    },
  ]
  return [
    ...(isInFolder ? [{ label: 'Move out of Folder', onSelect: () => store().moveItemsToFolder(ids, null) }] : []),
    ...(compIds.length > 0 ? reduce : []),
    SEPARATOR,
    { label: 'Delete', shortcut: 'Del', danger: true, disabled: isLastComp, onSelect: () => deleteProjectItems(items) },
  ]
}

/** Of the panel's empty space. */
export function openProjectPanelMenu(event: MenuEvent): void {
  const newComposition: ContextMenuItem = {
    label: 'New Composition',
    shortcut: shortcutLabel('file.newComp'),
    onSelect: () => firePageEvent('quorvel:open-new-comp', undefined),
  }
  openContextMenu(event, [
    { label: 'Import Files…', onSelect: () => openImportPicker() },
    newComposition,
    {
      label: 'New Folder',
      disabled: !canCreateFolder(parentOfNewFolder(selectedItems())),
      onSelect: () => createFolderFromSelection(),
    },
  ])
}
