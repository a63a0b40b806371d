import {
  ArrowDownUp,
  Clipboard,
  Clock,
  Copy,
  CopyPlus,
  FlipHorizontal2,
  FlipVertical2,
  Layers,
  Maximize,
  MoveHorizontal,
  MoveVertical,
  PencilLine,
  Plus,
  Scaling,
  Scissors,
  Snowflake,
  Spline,
  SquareDashed,
  Timer,
  Trash2,
} from 'lucide-react'
import { timeRemapPropertyOf } from '../../../document/evaluation/time-remap.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { hasPicture } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import { fitLayersToComp, flipLayers } from '../../commands/align/fit-layers.ts'
import { pasteLayers } from '../../commands/paste-layers.ts'
import { shortcutLabel } from '../../commands/shortcuts.ts'
import type { ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { getEditorClipboard } from '../../state/editor-clipboard.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { autoTraceAnimation, autoTraceLayers, canAutoTrace } from '../../commands/paths/auto-trace.ts'
import { convertLayers, hasPaths } from '../../commands/paths/convert-layers.ts'
import { layerHasActiveMasks, masksToPath } from '../../commands/paths/masks-to-path.ts'
import { activeLayers, isRowLocked, rowTargets } from './layer-facts.ts'
import { creationMenu } from './creation-menu.ts'

const SEPARATOR: ContextMenuItem = { type: 'separator' }

/** What the entries of one layer's menu share. */
interface MenuContext {
  layer: Layer
  /** The layers that commands change, in no order. */
  targetIds: readonly string[]
  targets: readonly Layer[]
  isLocked: boolean
}

function clipboardItems({ targetIds, isLocked }: MenuContext): ContextMenuItem[] {
  const { cutLayers, copyLayers, duplicateLayers } = editorStore.getState()
  return [
    {
      label: 'Cut',
      icon: <Scissors />,
      shortcut: shortcutLabel('edit.cut'),
      disabled: isLocked,
      onSelect: () => cutLayers(targetIds),
    },
    { label: 'Copy', icon: <Copy />, shortcut: shortcutLabel('edit.copy'), onSelect: () => copyLayers(targetIds) },
    {
      label: 'Paste',
      icon: <Clipboard />,
      shortcut: shortcutLabel('edit.paste'),
      disabled: getEditorClipboard()?.kind !== 'layers',
      onSelect: pasteLayers,
    },
    {
      label: 'Duplicate',
      icon: <CopyPlus />,
      shortcut: shortcutLabel('edit.duplicate'),
      onSelect: () => duplicateLayers(targetIds),
    },
  ]
}

function maskingMenu({ layer, targets, targetIds, isLocked }: MenuContext): ContextMenuItem[] {
  const { project, currentTime, addMaskAndDraw } = editorStore.getState()
  const comp = getActiveComp(project)
  const isMaskable = hasPicture(layer) && !isLocked
  const items: ContextMenuItem[] = []
  if (targets.length === 1 && isMaskable) items.push({ label: 'Add Mask', onSelect: () => addMaskAndDraw(layer.id) })
  if (comp && targets.some((target) => canAutoTrace(target, comp))) {
    items.push({ label: 'Auto Trace', onSelect: () => void autoTraceLayers(targetIds) })
    if (targets.length === 1 && layer.type !== 'image') {
      items.push({ label: 'Auto Trace Animation', onSelect: () => void autoTraceAnimation(layer.id) })
    }
  }
  if (comp && targets.some((target) => layerHasActiveMasks(target, comp, currentTime))) {
    items.push({ label: 'Masks to Path', onSelect: () => void masksToPath(targetIds) })
  }
  return items.length > 0 ? [{ type: 'submenu', label: 'Masking', icon: <SquareDashed />, items }] : []
}

function transformMenu({ layer, targets, targetIds, isLocked }: MenuContext): ContextMenuItem[] {
  if (targets.every(isConnectorOrHull)) return []
  const items: ContextMenuItem[] = [
    { label: 'Fit', icon: <Maximize />, onSelect: () => fitLayersToComp('both', targetIds) },
    { label: 'Fit Horizontally', icon: <MoveHorizontal />, onSelect: () => fitLayersToComp('width', targetIds) },
    { label: 'Fit Vertically', icon: <MoveVertical />, onSelect: () => fitLayersToComp('height', targetIds) },
    SEPARATOR,
    { label: 'Flip Horizontally', icon: <FlipHorizontal2 />, onSelect: () => flipLayers('horizontal', targetIds) },
    { label: 'Flip Vertically', icon: <FlipVertical2 />, onSelect: () => flipLayers('vertical', targetIds) },
  ]
  const disabled = isLocked || layer.type === 'audio'
  return [SEPARATOR, { type: 'submenu', label: 'Transform', icon: <Scaling />, disabled, items }]
}

function conversionItems({ layer, targets, isLocked }: MenuContext): ContextMenuItem[] {
  if (!hasPaths(layer)) return []
  const layers = activeLayers(editorStore.getState())
  const convertible = targets.filter((target) => hasPaths(target) && !isRowLocked(target, layers))
  const onSelect = () => void convertLayers(convertible)
  return [{ label: 'Convert to Paths', icon: <Spline />, disabled: isLocked, onSelect }]
}

/** Whether several layers stand next to each other, without a gap. */
function areNeighbours(targets: readonly Layer[]): boolean {
  const layers = activeLayers(editorStore.getState())
  const indexes = targets.map((target) => layers.indexOf(target))
  return targets.length > 1 && Math.max(...indexes) - Math.min(...indexes) === targets.length - 1
}

function stackItems({ targets, targetIds }: MenuContext): ContextMenuItem[] {
  const { openPrecomposeDialog, reverseLayerOrder } = editorStore.getState()
  const precompose: ContextMenuItem = {
    label: 'Pre-compose',
    icon: <Layers />,
    shortcut: shortcutLabel('layers.precompose'),
    onSelect: () => openPrecomposeDialog(targetIds),
  }
  if (!areNeighbours(targets)) return [precompose]
  return [
    precompose,
    { label: 'Reverse Layer Order', icon: <ArrowDownUp />, onSelect: () => reverseLayerOrder(targetIds) },
  ]
}

function timeMenu({ layer, targetIds, isLocked }: MenuContext): ContextMenuItem[] {
  if (!['audio', 'video', 'precomp'].includes(layer.type)) return []
  const { toggleTimeRemap, freezeFrame } = editorStore.getState()
  const retimeLabel = timeRemapPropertyOf(layer) ? 'Disable Retime' : 'Retime'
  const items: ContextMenuItem[] = [
    { label: retimeLabel, icon: <Timer />, onSelect: () => toggleTimeRemap(targetIds) },
    { label: 'Freeze', icon: <Snowflake />, onSelect: () => freezeFrame(targetIds) },
  ]
  return [{ type: 'submenu', label: 'Time', icon: <Clock />, disabled: isLocked, items }]
}

/** The commands for a layer, or for all selected ones when it is among them. */
export function layerMenuItems(layer: Layer): ContextMenuItem[] {
  const state = editorStore.getState()
  const layers = activeLayers(state)
  const targetIds = rowTargets(layer.id, state)
  const targets = layers.filter(({ id }) => targetIds.includes(id))
  const isLocked = isRowLocked(layer, layers)
  const context: MenuContext = { layer, targetIds, targets, isLocked }
  return [
    {
      label: targets.length > 1 ? 'Rename Layers' : 'Rename',
      icon: <PencilLine />,
      shortcut: shortcutLabel('edit.rename'),
      disabled: isLocked,
      onSelect: () => state.startRename('layer', layer.id),
    },
    SEPARATOR,
    ...clipboardItems(context),
    SEPARATOR,
    { ...creationMenu(context.targetIds), icon: <Plus /> },
    ...maskingMenu(context),
    ...transformMenu(context),
    SEPARATOR,
    ...conversionItems(context),
    ...stackItems(context),
    ...timeMenu(context),
    SEPARATOR,
    {
      label: 'Delete',
      icon: <Trash2 />,
      danger: true,
      disabled: isLocked,
      onSelect: () => state.removeLayers(targetIds),
    },
  ]
}
