import type { KeyBinding } from './key-bindings.ts'
import type { CommandRecord, KeyCommand } from './table/command-record.ts'
import { EDIT_COMMANDS } from './table/edit-commands.ts'
import { FILE_COMMANDS } from './table/file-commands.ts'
import { LAYER_COMMANDS, LAYER_CONSOLE_COMMANDS } from './table/layer-commands.ts'
import { KEYFRAME_COMMANDS, MARKER_COMMANDS, PLAYBACK_COMMANDS, TIMELINE_COMMANDS } from './table/time-commands.ts'
import { TOOL_COMMANDS, VIEW_COMMANDS, VIEW_CONSOLE_COMMANDS } from './table/view-commands.ts'

/** By the headings under which the page of keys lists them. */
const TABLE = {
  File: FILE_COMMANDS,
  Edit: EDIT_COMMANDS,
  Playback: PLAYBACK_COMMANDS,
  Timeline: TIMELINE_COMMANDS,
  Markers: MARKER_COMMANDS,
  Layers: LAYER_COMMANDS,
  Keyframes: KEYFRAME_COMMANDS,
  Tools: TOOL_COMMANDS,
  View: VIEW_COMMANDS,
} as const satisfies Record<string, readonly CommandRecord[]>

type ShortcutCategory = keyof typeof TABLE
type Known = (typeof TABLE)[ShortcutCategory][number]
export type ShortcutCommandId = Extract<Known, { readonly keys: string }>['id']

export const SHORTCUT_CATEGORIES = Object.keys(TABLE) as ShortcutCategory[]

/** A command that keys run. */
export interface ShortcutCommand extends KeyCommand {
  readonly id: ShortcutCommandId
  readonly category: ShortcutCategory
  readonly defaultBindings: readonly KeyBinding[]
}

export const SHORTCUT_COMMANDS: readonly ShortcutCommand[] = SHORTCUT_CATEGORIES.flatMap((category) =>
  (TABLE[category] as readonly CommandRecord[]).flatMap((command) =>
    command.keys === undefined
      ? []
      : [{ ...command, id: command.id as ShortcutCommandId, category, defaultBindings: command.keys.split(' ') }],
  ),
)

/** Everything that the editor can be told to do. */
export const COMMANDS: readonly CommandRecord[] = [
  ...Object.values<readonly CommandRecord[]>(TABLE).flat(),
  ...LAYER_CONSOLE_COMMANDS,
  ...VIEW_CONSOLE_COMMANDS,
]

const stepCommands = new Set(SHORTCUT_COMMANDS.flatMap(({ id, isStep }) => (isStep ? [id as string] : [])))

/** With Shift these do the same ten times as far. */
export const isStepCommand = (id: string) => stepCommands.has(id)
