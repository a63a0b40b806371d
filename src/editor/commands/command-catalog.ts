import type { LucideIcon } from 'lucide-react'
import { editorStore } from '../state/editor-store.ts'
import { COMMANDS, type ShortcutCommandId } from './shortcut-commands.ts'
import type { CommandRecord, ConsoleEntry } from './table/command-record.ts'

/** A command that can be found and run by its name. */
export interface CatalogCommand {
  readonly id: string
  readonly name: string
  readonly category: ConsoleEntry['category']
  readonly icon: LucideIcon
  readonly enabled: boolean
  /** Acts on what is selected when it runs. */
  readonly run: () => void
  /** Whose keys are shown beside it. */
  readonly shortcut?: ShortcutCommandId
  /** Of commands that switch something on and off. */
  readonly checked?: boolean
}

const CATEGORIES = ['File', 'Edit', 'Layer', 'View']
/** These come first in their category. All others stand as on the page of keys. */
const LEADING = [
  ...['file.new', 'file.open', 'file.save', 'file.saveAs', 'file.saveIncrement'],
  ...['edit.undo', 'edit.redo', 'edit.cut', 'layer.rename', 'layer.precompose'],
]

function placeInCategory({ id }: CatalogCommand): number {
  const place = LEADING.indexOf(id)
  return place === -1 ? LEADING.length : place
}

function catalogCommand(command: CommandRecord, entry: ConsoleEntry): CatalogCommand {
  const { id = command.id, name = command.name, category, icon } = entry
  const state = editorStore.getState()
  return {
    ...{ id, name, category, icon },
    enabled: entry.isEnabled?.(state) ?? true,
    run: () => {
      const present = editorStore.getState()
      entry.run(present, present.selectedLayerIds)
    },
    ...(command.keys && !entry.hidesKeys && { shortcut: command.id as ShortcutCommandId }),
    ...(entry.isChecked && { checked: entry.isChecked(state) }),
  }
}

/** The commands as they stand for the present document and selection. */
export function buildCommandCatalog(): CatalogCommand[] {
  return COMMANDS.flatMap((command) => (command.console ? [catalogCommand(command, command.console)] : [])).sort(
    (a, b) =>
      CATEGORIES.indexOf(a.category) - CATEGORIES.indexOf(b.category) || placeInCategory(a) - placeInCategory(b),
  )
}
