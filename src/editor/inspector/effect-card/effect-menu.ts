import type { ContextMenuItem, MenuAction } from '../../kit/context-menu/context-menu-store.ts'
import type { EffectMenuOperation } from '../../state/properties/pinned-groups.ts'

interface EffectMenu {
  /** What the menu offers. */
  operations: ReadonlySet<EffectMenuOperation>
  /** It is about several effects. */
  many: boolean
  locked: boolean
  clipboardHasEffects: boolean
  /** Before "Delete". */
  special?: readonly ContextMenuItem[]
  onRename?: () => void
  onCut?: () => void
  onCopy?: () => void
  onPaste?: () => void
  onDuplicate?: () => void
  onReset?: () => void
  onDelete?: () => void
}

/** The context menu of effects, and of the fixed sections that are selected like them. */
export function effectMenuItems(menu: EffectMenu): ContextMenuItem[] {
  const { operations, many, locked, special = [] } = menu
  const item = (
    operation: EffectMenuOperation,
    label: string,
    onSelect: (() => void) | undefined,
    more: Partial<MenuAction> = {},
  ): ContextMenuItem[] => (operations.has(operation) && onSelect ? [{ label, onSelect, ...more }] : [])
  const unlessLocked = { disabled: locked }
  const groups = [
    item('rename', many ? 'Rename Effects' : 'Rename', menu.onRename, unlessLocked),
    [
      ...item('cut', 'Cut', menu.onCut, unlessLocked),
      ...item('copy', 'Copy', menu.onCopy),
      ...item('paste', 'Paste Effects', menu.onPaste, { disabled: !menu.clipboardHasEffects }),
      ...item('duplicate', 'Duplicate', menu.onDuplicate),
    ],
    [
      ...item('reset', 'Reset', menu.onReset, unlessLocked),
      ...special,
      ...item('delete', 'Delete', menu.onDelete, { ...unlessLocked, danger: true }),
    ],
  ]
  return groups.flatMap((items): ContextMenuItem[] => [{ type: 'separator' }, ...items])
}
