import type { LucideIcon } from 'lucide-react'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { activeComp, selectedLayers, unlockedSelectedIds } from '../command-targets.ts'

/** How the console, and AI clients, find and run a command: on the selected layers, whatever was worked on last. */
export interface ConsoleEntry {
  /** Where it isn't the command's own. */
  readonly id?: string
  /** The same. */
  readonly name?: string
  readonly category: 'File' | 'Edit' | 'Layer' | 'View'
  readonly icon: LucideIcon
  /** Without it, always. */
  readonly isEnabled?: (state: EditorState) => boolean
  /** Of commands that switch something on and off. */
  readonly isChecked?: (state: EditorState) => boolean
  readonly run: (state: EditorState, selectedIds: readonly string[]) => unknown
  /** Its keys aren't shown beside it, as they do something else. */
  readonly hidesKeys?: boolean
}

/** A command that has keys, whether it is also in the console or not. */
export interface KeyCommand {
  readonly id: string
  readonly name: string
  /** Two bindings are parted by a blank. */
  readonly keys: string
  /** For the page where keys are chosen. */
  readonly description: string
  /** While it answers false, the key may be another command. */
  readonly isMeant?: () => boolean
  /** Answers false to leave the key to the browser. Null: whoever owns the key's place handles it. */
  readonly run: ((event: KeyboardEvent) => boolean | void) | null
  /** Shift makes it go ten times as far. */
  readonly isStep?: boolean
  /** All others wait until nothing plays. */
  readonly worksInPlayback?: boolean
  readonly console?: ConsoleEntry
}

/** A command with all that is known of it. */
export type CommandRecord =
  | KeyCommand
  | { readonly id: string; readonly name: string; readonly keys?: never; readonly console: ConsoleEntry }

export const actions = () => editorStore.getState()
export const hasLayers = () => actions().selectedLayerIds.length > 0
export const hasComp = () => activeComp() !== null

/** Whether layers are selected and none of them is locked. */
export const areLayersFree = () => hasLayers() && unlockedSelectedIds().length === selectedLayers().length
export const isOneLayerFree = () => areLayersFree() && actions().selectedLayerIds.length === 1

export const stepOf = ({ shiftKey }: KeyboardEvent) => (shiftKey ? 10 : 1)
