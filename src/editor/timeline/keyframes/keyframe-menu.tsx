import type { Keyframe } from '../../../document/records/property-types.ts'
import { pasteKeyframes } from '../../commands/paste-keyframes.ts'
import { shortcutLabel } from '../../commands/shortcuts.ts'
import { openContextMenu, type ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { getEditorClipboard } from '../../state/editor-clipboard.ts'
import type { KeyframeRef, PropertyRowRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { detectEasingPreset, EASING_PRESET_LABELS, EASING_PRESETS } from '../../state/properties/easing-presets.ts'
import { groupByProperty } from '../../state/properties/keyframe-refs.ts'
import { isHoldOnlyProperty } from '../../state/properties/property-access.ts'
import { KeyframeGlyph } from './keyframe-glyph.tsx'
import { isKeyframeSelected } from '../../state/properties/keyframe-set.ts'

type MenuEvent = Parameters<typeof openContextMenu>[0]

function isHoldOnly({ layerId, path }: PropertyRowRef): boolean {
  const layer = findActiveLayer(editorStore.getState().project, layerId)
  return !!layer && isHoldOnlyProperty(layer, path)
}

export function pasteKeyframesItem(): ContextMenuItem {
  return {
    label: 'Paste Keyframes',
    shortcut: shortcutLabel('edit.paste'),
    disabled: getEditorClipboard()?.kind !== 'keyframes',
    onSelect: pasteKeyframes,
  }
}

/** What the menu acts on: the given keyframes, else the selection if the pressed one belongs to it, else that alone. */
function takeTargets(ref: KeyframeRef, refs?: readonly KeyframeRef[]): readonly KeyframeRef[] {
  const { selectedKeyframes, selectKeyframes } = editorStore.getState()
  const isSelected = isKeyframeSelected(selectedKeyframes, ref)
  const targets = refs ?? (isSelected ? selectedKeyframes : [ref])
  if (refs || !isSelected) selectKeyframes(targets, false, true)
  return targets
}

/** Opens the menu of a keyframe, or of several, with their easing. */
export function KeyframeContextMenu(
  event: MenuEvent,
  ref: KeyframeRef,
  keyframe: Keyframe,
  refs?: readonly KeyframeRef[],
): void {
  const targets = takeTargets(ref, refs)
  const store = editorStore.getState()
  const areHoldOnly = targets.length > 0 && groupByProperty(targets).every(isHoldOnly)
  const active = isHoldOnly(ref) ? 'hold' : detectEasingPreset(keyframe)
  const presets = EASING_PRESETS.filter((preset) => !areHoldOnly || preset === 'hold')
  openContextMenu(event, [
    {
      type: 'iconRow',
      options: presets.map((preset) => ({
        label: EASING_PRESET_LABELS[preset],
        icon: <KeyframeGlyph preset={preset} />,
        active: preset === active,
        onSelect: () => store.applyEasingPreset(targets, preset),
      })),
    },
    { type: 'separator' },
    { label: 'Cut', shortcut: shortcutLabel('edit.cut'), onSelect: () => store.cutKeyframes(targets) },
    { label: 'Copy', shortcut: shortcutLabel('edit.copy'), onSelect: () => store.copyKeyframes(targets) },
    pasteKeyframesItem(),
    {
      label: 'Duplicate',
      shortcut: shortcutLabel('edit.duplicate'),
      onSelect: () => store.duplicateKeyframesAtPlayhead(targets),
    },
    { label: 'Reverse Order', disabled: targets.length < 2, onSelect: () => store.reverseKeyframeTimes(targets) },
    { type: 'separator' },
    { label: 'Delete', danger: true, onSelect: () => store.removeKeyframes(targets) },
  ])
}
