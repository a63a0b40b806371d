import { offeredModifierKinds } from '../../../document/evaluation/modifier-offers.ts'
import type { Modifier, ModifierKind } from '../../../document/records/property-types.ts'
import { openContextMenu, type ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { MODIFIER_LABELS } from '../../kit/modifier-labels.ts'
import { canTakeModifier } from '../../state/actions/modifiers.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { PropertyRowRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import {
  addModifierOnSelection,
  pasteModifierOnSelection,
  removeModifierOnSelection,
} from '../../state/multi-edit/property-edits.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { editNewFormula } from '../formulas/property-picks.ts'
import { MODIFIER_DESCRIPTIONS } from './modifier-descriptions.ts'
import { MODIFIER_ICONS, modifierName } from './modifier-kinds.tsx'

interface MenuOptions {
  /** Adds an entry that resets the property. */
  onReset?: () => void
  resetDisabled?: boolean
}

const layerOf = ({ layerId }: PropertyRowRef) => findActiveLayer(editorStore.getState().project, layerId)

function modifiersOf(target: PropertyRowRef): readonly Modifier[] {
  const layer = layerOf(target)
  return (layer && getPropertyAtPath(layer, target.path)?.modifiers) ?? []
}

function canTake(target: PropertyRowRef, kind: ModifierKind): boolean {
  return offeredModifierKinds(layerOf(target), target.path).includes(kind) && canTakeModifier(modifiersOf(target), kind)
}

function removeAll(target: PropertyRowRef) {
  for (const { id } of modifiersOf(target)) removeModifierOnSelection(target.layerId, target.path, id)
}

/**
 * Opens the menu that adds, pastes and deletes the modifiers of a property. What is chosen also happens to the other
 * targets that can take it, as one undo step.
 */
export function openModifierMenu(
  event: Parameters<typeof openContextMenu>[0],
  layerId: string,
  path: string,
  modifiers: readonly Modifier[],
  allowedKinds: readonly ModifierKind[] | undefined,
  extraTargets: readonly PropertyRowRef[] = [],
  { onReset, resetDisabled }: MenuOptions = {},
): void {
  const target = { layerId, path }
  const others = extraTargets.filter((other) => other.layerId !== layerId || other.path !== path)
  const offered = offeredModifierKinds(layerOf(target), path, allowedKinds)

  const forAll = (edit: (target: PropertyRowRef) => void, isMeant: (other: PropertyRowRef) => boolean) => () =>
    runInUndoBatch(() => {
      edit(target)
      for (const other of others) if (isMeant(other)) edit(other)
    })

  const copied = editorStore.getState().modifierClipboard
  const items: ContextMenuItem[] = []
  if (copied && offered.includes(copied.type)) {
    items.push({
      label: `Paste ${modifierName(copied)}`,
      tooltip: 'Apply the copied modifier and its settings to the selected properties.',
      disabled: !canTakeModifier(modifiers, copied.type),
      onSelect: forAll(
        (each) => pasteModifierOnSelection(each.layerId, each.path),
        (other) => canTake(other, copied.type),
      ),
    })
  }

  const kinds = offered
    .toSorted((a, b) => MODIFIER_LABELS[a].localeCompare(MODIFIER_LABELS[b]))
    .map((kind) => {
      const Icon = MODIFIER_ICONS[kind]
      const addToAll = forAll(
        (each) => addModifierOnSelection(each.layerId, each.path, kind),
        (other) => canTake(other, kind),
      )
      return {
        label: MODIFIER_LABELS[kind],
        icon: <Icon />,
        tooltip: MODIFIER_DESCRIPTIONS[kind],
        disabled: !canTakeModifier(modifiers, kind),
        onSelect: () => {
          addToAll()
          if (kind === 'formula') editNewFormula(target)
        },
      }
    })
  items.push({
    type: 'submenu',
    label: 'Add Modifier',
    tooltip: "Choose a modifier to drive or reshape this property's animation.",
    disabled: kinds.every(({ disabled }) => disabled),
    items: kinds,
  })

  if (modifiers.length > 0 || others.some((other) => modifiersOf(other).length > 0)) {
    items.push({
      label: 'Delete Modifiers',
      danger: true,
      tooltip: 'Remove all modifiers from the selected properties while keeping their keyframes and base values.',
      onSelect: forAll(removeAll, () => true),
    })
  }
  if (onReset) {
    const tooltip = 'Restore the selected property to its default state.'
    items.push({ type: 'separator' }, { label: 'Reset', tooltip, disabled: resetDisabled, onSelect: onReset })
  }
  openContextMenu(event, items)
}
