/*
 * Lets a client move the playhead, step through the undo history and run a fixed selection of the
 * editor's commands. History and commands share changesDocument, which runs an action and tells
 * whether the document differs afterwards. That answer ends the undo loop early and lets a command
 * report that it had nothing to do. The command tools build the catalog anew on each call, so that
 * the enabled state fits the moment.
 */
import { buildCommandCatalog } from '../../editor/commands/command-catalog.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import { isModalOpen } from '../../editor/state/modal-gate.ts'
import { isSameDocument } from '../../editor/state/undo-history.ts'
import { describeEffects } from '../command-effects.ts'
import { mcpTool, McpToolError } from '../mcp-tool.ts'
import { requireComp } from '../tool-targets.ts'

/**
 * These are also the names of the store's actions: the history tool uses the value as a key into
 * the state.
 */
const HISTORY_ACTIONS = ['undo', 'redo'] as const

/**
 * For these a run that leaves the document as it was is reported as "changed": false. An allowed
 * command outside this list, such as view.rulers, gets no such flag, since an unchanged document
 * says nothing about it.
 */
const DOCUMENT_COMMANDS = [
  'edit.duplicate',
  'edit.delete',
  'layer.precompose',
  'layer.split',
  'layer.timeRemap',
  'layer.alignLeft',
  'layer.alignHCenter',
  'layer.alignRight',
  'layer.alignTop',
  'layer.alignVCenter',
  'layer.alignBottom',
  'layer.fitToComp',
  'layer.fitWidth',
  'layer.fitHeight',
  'layer.flipH',
  'layer.flipV',
]

/** None of these touches a file or the clipboard, or waits for the user. */
const MCP_ALLOWED_COMMANDS: ReadonlySet<string> = new Set([
  ...DOCUMENT_COMMANDS,
  'edit.selectAll',
  'edit.selectInverse',
  'edit.deselectAll',
  'view.rulers',
  'view.snapping',
  'view.guidesLocked',
  'view.motionPaths',
  'view.boxControls',
  'view.directSelection',
])

function changesDocument(action: () => void): boolean {
  // Holding the old state is enough for the comparison because an action replaces records and does
  // not alter them in place.
  const before = editorStore.getState()
  action()
  return !isSameDocument(before, editorStore.getState())
}

export const setTime = mcpTool({
  name: 'set_time',
  title: 'Set Time',
  description: 'Moves the playhead of the active composition, and optionally starts or stops playback.',
  properties: {
    time: { type: 'number', minimum: 0, description: 'Seconds, at most the last frame.' },
    playing: { type: 'boolean', description: 'True starts playback, false stops it.' },
  },
  run(args) {
    const { time } = args
    const { playing } = args
    // Checked before anything is set, so that a refused call does not move the playhead either.
    // Stopping playback passes while a dialog is open.
    if (playing && isModalOpen()) throw new McpToolError('Playback cannot start while a dialog is open in the editor.')
    const { duration, fps } = requireComp()
    // The time is set before playback starts, so that it runs from the new position.
    if (time !== undefined) editorStore.getState().setTime(time)
    if (playing !== undefined) editorStore.getState().setPlaying(playing)
    // Read back from the store, so that the answer shows the time it holds now, which need not be
    // the one asked for.
    const { currentTime, isPlaying } = editorStore.getState()
    return { currentTime, isPlaying, duration, fps }
  },
})

export const history = mcpTool({
  name: 'history',
  title: 'Undo / Redo',
  description:
    'Undoes or redoes document edits like Ctrl/Cmd+Z, those of the user included; each tool call that edited is one step. When fewer steps were available than asked for, "applied" says how many.',
  properties: {
    action: { type: 'string', enum: HISTORY_ACTIONS, description: 'The direction.' },
    steps: { type: 'integer', minimum: 1, maximum: 50, description: 'How many steps. Default: 1.' },
  },
  required: ['action'],
  ownsHistory: true,
  run(args) {
    const { action } = args
    const steps = args.steps ?? 1
    let applied = 0
    // Stops at the first step that changes nothing. With 5 steps asked for and 3 to undo, the
    // fourth call ends the loop and the answer has steps 5 and applied 3. The count is tested
    // first, so no step beyond the number asked for is tried.
    while (applied < steps && changesDocument(editorStore.getState()[action])) applied++
    return applied === steps ? { action, steps } : { action, steps, applied }
  },
})

export const listCommands = mcpTool({
  name: 'list_commands',
  title: 'List Commands',
  description:
    'The Edit, Layer and View commands that run_command accepts, and whether each is enabled now. File operations, the clipboard and dialogs are not offered; undo and redo go through history.',
  readOnly: true,
  run: () => ({
    commands: buildCommandCatalog()
      .filter(({ id }) => MCP_ALLOWED_COMMANDS.has(id))
      .map(({ id, name, category, enabled, checked }) => ({ id, name, category, enabled, checked })),
  }),
})

export const runCommand = mcpTool({
  name: 'run_command',
  title: 'Run Command',
  description:
    'Runs a command from list_commands, for example layer.alignHCenter or layer.precompose; layer commands act on the selection (see select_layers), and "changed": false means that there was nothing for one to do. The result names the compositions and layers that were added, and as "replacedFormulas" those that had to become plain values because what they read lies elsewhere now. No file access, clipboard, dialogs, undo or redo.',
  properties: { commandId: { type: 'string', description: `One of: ${[...MCP_ALLOWED_COMMANDS].join(', ')}.` } },
  required: ['commandId'],
  run(args) {
    const id = args.commandId
    // The set is checked before the catalog, so that a command the editor has but does not offer
    // here is refused whatever its state.
    if (!MCP_ALLOWED_COMMANDS.has(id)) {
      throw new McpToolError('This command is not allowed over MCP. Call list_commands.')
    }
    const command = buildCommandCatalog().find((other) => other.id === id)
    if (!command) throw new McpToolError(`Unknown command "${id}". Call list_commands.`)
    const { name, enabled, run } = command
    if (!enabled) throw new McpToolError(`"${name}" is not available right now (it may need a selection).`)
    // The project has to be taken before the command runs, because describeEffects compares it
    // with the one afterwards.
    const { project } = editorStore.getState()
    // changesDocument must stay on the left: it is what runs the command. With the operands
    // swapped, && would skip it for each command outside DOCUMENT_COMMANDS, and view.rulers would
    // never run.
    const didNothing = !changesDocument(run) && DOCUMENT_COMMANDS.includes(id)
    if (didNothing) return { ran: id, name, changed: false }
    return { ran: id, name, ...describeEffects(project, editorStore.getState().project) }
  },
})
