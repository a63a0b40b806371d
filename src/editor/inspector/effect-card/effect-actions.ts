import type { MouseEvent } from 'react'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { openContextMenu, type ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { getEditorClipboard } from '../../state/editor-clipboard.ts'
import { editorStore } from '../../state/editor-store.ts'
import {
  duplicateEffectsOnSelection,
  removeEffectOnSelection,
  resetEffectsOnSelection,
  toggleEffectLockOnSelection,
  toggleEffectOnSelection,
} from '../../state/multi-edit/effect-edits.ts'
import { pinnedMenuOps } from '../../state/properties/pinned-groups.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { pasteEffectsHere } from '../properties-panel/pinned-section.ts'
import { startCanvasEditing } from '../../properties/rows/row-edits.ts'
import { effectMenuItems } from './effect-menu.ts'
import { puppetPinIds } from './parameter-plan.ts'
import { ONCE_PER_LAYER } from '../../state/layers/effect-order.ts'

const effectsOf = (layerId: string): readonly EffectInstance[] =>
  findActiveLayer(editorStore.getState().project, layerId)?.effects ?? []

/** What a command on an effect is about: all selected ones when it is among them. */
export function effectSubject(fxId: string): string[] {
  const { selectedEffectIds } = editorStore.getState()
  return selectedEffectIds.includes(fxId) ? [...selectedEffectIds] : [fxId]
}

/** Switches the effect, and with it the selected ones that are as it is. */
function switchAlike(
  layerId: string,
  fxId: string,
  stateOf: (effect: EffectInstance) => boolean,
  toggle: (layerId: string, fxId: string) => void,
) {
  const effects = effectsOf(layerId)
  const clicked = effects.find(({ id }) => id === fxId)
  if (!clicked) return
  const subject = effectSubject(fxId)
  const alike = effects.filter((effect) => subject.includes(effect.id) && stateOf(effect) === stateOf(clicked))
  runInUndoBatch(() => {
    for (const { id } of alike) toggle(layerId, id)
  })
}

export function toggleEffects(layerId: string, fxId: string): void {
  switchAlike(layerId, fxId, ({ enabled }) => enabled, toggleEffectOnSelection)
}

export function toggleEffectLocks(layerId: string, fxId: string): void {
  switchAlike(layerId, fxId, ({ locked }) => locked === true, toggleEffectLockOnSelection)
}

/** The effects between the one selected last and this one; null when that one belongs to another layer. */
function rangeTo(layerId: string, fxId: string): string[] | null {
  const ids = effectsOf(layerId).map(({ id }) => id)
  const from = ids.indexOf(editorStore.getState().selectedEffectIds.at(-1) ?? '')
  const to = ids.indexOf(fxId)
  return from === -1 ? null : ids.slice(Math.min(from, to), Math.max(from, to) + 1)
}

/** The click on a header. One on a mask or puppet alone also brings up its controls on the canvas. */
export function selectEffectByClick(event: MouseEvent, layerId: string, fxId: string): void {
  const { selectEffects, exitMaskEditMode } = editorStore.getState()
  const isToggle = event.ctrlKey || event.metaKey
  const range = event.shiftKey ? rangeTo(layerId, fxId) : null
  if (range) selectEffects(range, 'add')
  else selectEffects([fxId], isToggle && !event.shiftKey ? 'toggle' : 'replace')

  const { selectedEffectIds } = editorStore.getState()
  const isAlone = selectedEffectIds.length === 1 && selectedEffectIds[0] === fxId
  const effect = effectsOf(layerId).find(({ id }) => id === fxId)
  const isPlain = !event.shiftKey && !isToggle
  if (effect?.effectId !== 'mask' || !isPlain || !isAlone || effect.locked) exitMaskEditMode()
  if (effect && isPlain && isAlone) startCanvasEditing(layerId, effect)
}

function removeEffects(layerId: string, ids: readonly string[]) {
  const free = effectsOf(layerId).filter(({ id, locked }) => ids.includes(id) && !locked)
  runInUndoBatch(() => {
    for (const { id } of free) removeEffectOnSelection(layerId, id)
  })
  editorStore.getState().selectEffects([])
}

function pinItems(layerId: string, effect: EffectInstance): ContextMenuItem[] {
  if (effect.effectId !== 'puppet') return []
  const pins = puppetPinIds(effect)
  return [
    {
      label: 'Delete Pins',
      disabled: effect.locked === true || pins.length === 0,
      onSelect: () => editorStore.getState().removePuppetPins(layerId, effect.id, pins),
    },
  ]
}

export function openEffectMenu(event: MouseEvent, layerId: string, fxId: string, rename: () => void): void {
  const { selectedEffectIds, selectEffects, copyEffects } = editorStore.getState()
  if (!selectedEffectIds.includes(fxId)) selectEffects([fxId])
  const effects = effectsOf(layerId)
  const effect = effects.find(({ id }) => id === fxId)
  if (!effect) return
  const subject = effectSubject(fxId)
  const operations = pinnedMenuOps(subject)
  if (effects.some(({ id, effectId }) => subject.includes(id) && ONCE_PER_LAYER.has(effectId))) {
    operations.delete('duplicate')
  }
  const items = effectMenuItems({
    operations,
    many: subject.length > 1,
    locked: effect.locked === true,
    clipboardHasEffects: getEditorClipboard()?.kind === 'effects',
    special: subject.length === 1 ? pinItems(layerId, effect) : [],
    onRename: rename,
    onCut: () => {
      copyEffects(layerId, subject)
      removeEffects(layerId, subject)
    },
    onCopy: () => copyEffects(layerId, subject),
    onPaste: () => pasteEffectsHere(layerId),
    onDuplicate: () => duplicateEffectsOnSelection(layerId, subject),
    onReset: () => resetEffectsOnSelection(layerId, subject),
    onDelete: () => removeEffects(layerId, subject),
  })
  openContextMenu(event, items)
}
