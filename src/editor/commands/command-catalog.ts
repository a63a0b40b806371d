import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignStartHorizontal,
  AlignStartVertical,
  ClipboardPaste,
  Clock,
  Copy,
  CopyPlus,
  Download,
  FilePlus2,
  Film,
  FlipHorizontal2,
  FlipVertical2,
  FolderOpen,
  Layers,
  Lock,
  type LucideIcon,
  Magnet,
  Maximize,
  MousePointer2,
  MoveHorizontal,
  MoveVertical,
  PenTool,
  Redo2,
  Ruler,
  Save,
  SaveAll,
  Scan,
  Scissors,
  Settings2,
  Spline,
  SquareDashed,
  SquareDashedMousePointer,
  SquareSplitHorizontal,
  SquareX,
  TextCursorInput,
  Trash2,
  Undo2,
} from 'lucide-react'
import { getEditorClipboard } from '../state/editor-clipboard.ts'
import { editorStore, type EditorState } from '../state/editor-store.ts'
import { alignLayers } from './align/align-layers.ts'
import { fitLayersToComp, flipLayers } from './align/fit-layers.ts'
import { invokeCommand } from './command-handlers.ts'
import { activeComp, selectedLayers, unlockedSelectedIds } from './command-targets.ts'
import type { ShortcutCommandId } from './shortcut-commands.ts'

/** A command that can be found and run by its name. */
export interface CatalogCommand {
  readonly id: string
  readonly name: string
  readonly category: 'File' | 'Edit' | 'Layer' | 'View'
  readonly icon: LucideIcon
  readonly enabled: boolean
  /** Acts on what is selected when it runs. */
  readonly run: () => void
  /** Whose keys are shown beside it. */
  readonly shortcut?: ShortcutCommandId
  /** Of commands that switch something on and off. */
  readonly checked?: boolean
}

type Action = (state: EditorState, selectedIds: readonly string[]) => unknown

/** Makes the commands of a category that are enabled together. */
function group(category: CatalogCommand['category'], enabled: boolean) {
  return (id: string, name: string, icon: LucideIcon, action: Action, shortcut?: ShortcutCommandId): CatalogCommand => {
    const run = () => {
      const state = editorStore.getState()
      action(state, state.selectedLayerIds)
    }
    return { id, name, category, icon, enabled, run, shortcut }
  }
}

function fileCommands(): CatalogCommand[] {
  const file = (id: ShortcutCommandId, name: string, icon: LucideIcon) =>
    group('File', true)(id, name, icon, () => invokeCommand(id), id)
  return [
    file('file.new', 'New Project', FilePlus2),
    file('file.open', 'Open', FolderOpen),
    file('file.save', 'Save', Save),
    file('file.saveAs', 'Save As…', Save),
    file('file.saveIncrement', 'Save Increment', SaveAll),
    file('file.newComp', 'New Composition…', Film),
    file('file.compSettings', 'Composition Settings…', Settings2),
    file('file.export', 'Export…', Download),
  ]
}

/** Locked layers stay, as they do with the keys. */
function onUnlocked(action: 'cutLayers' | 'removeLayers'): Action {
  return (state) => {
    const ids = unlockedSelectedIds()
    if (ids.length > 0) state[action](ids)
  }
}

const allLayerIds = () => activeComp()?.layers.map(({ id }) => id) ?? []
const selectAll: Action = (state) => state.selectLayers(allLayerIds())
const selectInverse: Action = (state, ids) => state.selectLayers(allLayerIds().filter((id) => !ids.includes(id)))

function editCommands({ selectedLayerIds }: EditorState): CatalogCommand[] {
  const always = group('Edit', true)
  const withLayers = group('Edit', selectedLayerIds.length > 0)
  const withCopy = group('Edit', getEditorClipboard()?.kind === 'layers')
  const withComp = group('Edit', activeComp() !== null)
  return [
    always('edit.undo', 'Undo', Undo2, (state) => state.undo(), 'edit.undo'),
    always('edit.redo', 'Redo', Redo2, (state) => state.redo(), 'edit.redo'),
    withLayers('edit.cut', 'Cut', Scissors, onUnlocked('cutLayers'), 'edit.cut'),
    withLayers('edit.copy', 'Copy', Copy, (state, ids) => state.copyLayers(ids), 'edit.copy'),
    withCopy('edit.paste', 'Paste', ClipboardPaste, (state) => state.pasteLayers(), 'edit.paste'),
    withLayers('edit.duplicate', 'Duplicate', CopyPlus, (state, ids) => state.duplicateLayers(ids), 'edit.duplicate'),
    withLayers('edit.delete', 'Delete', Trash2, onUnlocked('removeLayers'), 'edit.delete'),
    withComp('edit.selectAll', 'Select All Layers', SquareDashedMousePointer, selectAll),
    withComp('edit.selectInverse', 'Select Inverse Layers', SquareDashed, selectInverse, 'edit.selectInverse'),
    withLayers('edit.deselectAll', 'Deselect All', SquareX, (state) => state.selectLayers([])),
  ]
}

function layerCommands({ selectedLayerIds }: EditorState): CatalogCommand[] {
  const isEditable = selectedLayerIds.length > 0 && unlockedSelectedIds().length === selectedLayers().length
  const one = group('Layer', isEditable && selectedLayerIds.length === 1)
  const any = group('Layer', isEditable)
  return [
    one('layer.rename', 'Rename Layer', TextCursorInput, (state, [id]) => id && state.startRename('layer', id)),
    any('layer.precompose', 'Pre-compose…', Layers, (state, ids) => state.precompose(ids), 'layers.precompose'),
    any('layer.split', 'Split Layer', SquareSplitHorizontal, (state, ids) => state.splitLayers(ids, state.currentTime)),
    any('layer.timeRemap', 'Enable Time Remapping', Clock, (state, ids) => state.toggleTimeRemap(ids)),
    one('layer.mask', 'Add Mask', PenTool, (state, [id]) => id && state.addMaskAndDraw(id)),
    any('layer.alignLeft', 'Align Left', AlignStartVertical, () => alignLayers('left')),
    any('layer.alignHCenter', 'Align Horizontal Center', AlignCenterVertical, () => alignLayers('center-h')),
    any('layer.alignRight', 'Align Right', AlignEndVertical, () => alignLayers('right')),
    any('layer.alignTop', 'Align Top', AlignStartHorizontal, () => alignLayers('top')),
    any('layer.alignVCenter', 'Align Vertical Center', AlignCenterHorizontal, () => alignLayers('center-v')),
    any('layer.alignBottom', 'Align Bottom', AlignEndHorizontal, () => alignLayers('bottom')),
    any('layer.fitToComp', 'Fit to Composition', Maximize, () => fitLayersToComp('both')),
    any('layer.fitWidth', 'Fit to Comp Width', MoveHorizontal, () => fitLayersToComp('width')),
    any('layer.fitHeight', 'Fit to Comp Height', MoveVertical, () => fitLayersToComp('height')),
    any('layer.flipH', 'Flip Horizontal', FlipHorizontal2, () => flipLayers('horizontal')),
    any('layer.flipV', 'Flip Vertical', FlipVertical2, () => flipLayers('vertical')),
  ]
}

function viewCommands(state: EditorState): CatalogCommand[] {
  const toggle = (id: string, name: string, icon: LucideIcon, checked: boolean, run: () => void): CatalogCommand => {
    return { id, name, category: 'View', icon, enabled: true, checked, run }
  }
  const { directCanvasSelection: isDirect, toggleDirectCanvasSelection: toggleDirect } = state
  return [
    { ...toggle('view.rulers', 'Rulers', Ruler, state.showRulers, state.toggleRulers), shortcut: 'view.rulers' },
    toggle('view.snapping', 'Snapping', Magnet, state.snappingEnabled, state.toggleSnapping),
    toggle('view.guidesLocked', 'Lock Guides', Lock, state.guidesLocked, state.toggleGuidesLocked),
    toggle('view.motionPaths', 'Motion Paths', Spline, state.showMotionPaths, state.toggleMotionPaths),
    toggle('view.boxControls', 'Box Controls', Scan, state.showBoxControls, state.toggleBoxControls),
    toggle('view.directSelection', 'Direct Canvas Selection', MousePointer2, isDirect, toggleDirect),
  ]
}

/** The commands as they stand for the present document and selection. */
export function buildCommandCatalog(): CatalogCommand[] {
  const state = editorStore.getState()
  return [...fileCommands(), ...editCommands(state), ...layerCommands(state), ...viewCommands(state)]
}
