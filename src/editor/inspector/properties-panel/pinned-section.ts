import type { MouseEvent } from 'react'
import { isLockedOrSoloMuted } from '../../../document/records/solo-and-lock.ts'
import { pasteEffectsOnto } from '../../commands/paste-effects.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { getEditorClipboard } from '../../state/editor-clipboard.ts'
import { editorStore } from '../../state/editor-store.ts'
import { resetEffectsOnSelection } from '../../state/multi-edit/effect-edits.ts'
import { pinnedGroupId, pinnedMenuOps, type PinnedGroupName } from '../../state/properties/pinned-groups.ts'
import { effectMenuItems } from '../effect-card/effect-menu.ts'

const CONTROLS = 'input, button, select, textarea'

/** Where copied effects go: to the selected layers, or to the one that is shown. */
export function pasteEffectsHere(layerId: string): void {
  const { selectedLayerIds } = editorStore.getState()
  pasteEffectsOnto(selectedLayerIds.length > 0 ? selectedLayerIds : [layerId])
}

function select(event: MouseEvent, id: string) {
  if ((event.target as Element).closest(CONTROLS)) return
  const { selectEffects, exitMaskEditMode } = editorStore.getState()
  selectEffects([id], event.ctrlKey || event.metaKey || event.shiftKey ? 'toggle' : 'replace')
  exitMaskEditMode()
}

function isGroupLocked(layerId: string, group: PinnedGroupName): boolean {
  const { project } = editorStore.getState()
  const layer = findActiveLayer(project, layerId)
  if (!layer || isLockedOrSoloMuted(layer, getActiveComp(project)?.layers)) return true
  return group === 'optical-flow' && layer.props.type === 'video' && layer.props.video.opticalFlow?.locked === true
}

function openMenu(event: MouseEvent, layerId: string, group: PinnedGroupName) {
  const id = pinnedGroupId(group)
  const { selectEffects, copyEffects } = editorStore.getState()
  if (!editorStore.getState().selectedEffectIds.includes(id)) selectEffects([id])
  const selected = editorStore.getState().selectedEffectIds
  const ids = selected.includes(id) ? selected : [id]
  const items = effectMenuItems({
    operations: pinnedMenuOps(ids),
    many: ids.length > 1,
    locked: isGroupLocked(layerId, group),
    clipboardHasEffects: getEditorClipboard()?.kind === 'effects',
    onCopy: () => copyEffects(layerId, ids),
    onPaste: () => pasteEffectsHere(layerId),
    onReset: () => resetEffectsOnSelection(layerId, ids),
  })
  openContextMenu(event, items)
}

/** Makes the header of a fixed section selectable like an effect's: to be given to `SearchableSection`. */
export function usePinnedSectionProps(layerId: string, group: PinnedGroupName | undefined) {
  const id = group && pinnedGroupId(group)
  const selected = useStoreWhenOnScreen(({ selectedEffectIds }) => id !== undefined && selectedEffectIds.includes(id))
  if (!group || !id) return null
  return {
    fxId: id,
    selected,
    onSelect: (event: MouseEvent) => select(event, id),
    onContextMenu: (event: MouseEvent) => openMenu(event, layerId, group),
  }
}
