import { errorMessage } from '../base/error-message.ts'
import { TaskList } from '../base/task-list.ts'
import { showStatusMessage } from '../editor/services/feedback/status-message.ts'
import { useBootScreen } from '../editor/services/session/boot-screen.ts'
import { isModalOpen, ModalGate } from '../editor/state/modal-gate.ts'
import { isPreviewActive } from '../editor/state/previews.ts'
import { isUndoBatchOpen, runAsClient, runInUndoBatch } from '../editor/state/undo-history.ts'
import { checkToolArguments } from './check-tool-arguments.ts'
import { McpRawResult, type McpTool, McpToolError, type McpToolResult, type ToolArguments } from './mcp-tool.ts'
import { McpToolsByName } from './tool-table.ts'

/** Long enough for a drag to end, and well within what a client waits. */
const WAIT_FOR_EDITOR_MS = 10_000
const LOOK_AGAIN_MS = 50

const TEXT_FIELDS = 'textarea, input[type="text"], input:not([type])'

/**
 * Many fields go with the selection or the composition: half of what is typed would be lost or end elsewhere, and the
 * next keys be taken for shortcuts. Those of dialogs stay, and so do the searches of panels. Formulas open an undo step
 * with the first letter, so that a caret which only rests there holds up nobody.
 */
function isUserTyping(): boolean {
  const field = typeof document !== 'undefined' && document.hasFocus() ? document.activeElement : null
  if (!field) return false
  if (field.matches('[data-numeric-edit], [data-canvas-text-input], input[role="combobox"]')) return true
  return !isModalOpen() && field.matches(TEXT_FIELDS) && !field.matches('[role="searchbox"]')
}

function isUserWritingFormula(): boolean {
  return typeof document !== 'undefined' && document.activeElement?.matches('.cm-content') === true
}

/** An edit made now would be taken back with a preview, become part of the user's undo step, or be replaced. */
function whatBlocksEdits(): string | null {
  if (isPreviewActive()) return 'The user is previewing a setting in an open menu or dialog.'
  if (isUndoBatchOpen() || isUserTyping()) {
    return isUserWritingFormula()
      ? 'The user is writing a formula and has not left its editor.'
      : 'The user is in the middle of a drag or of typing.'
  }
  // Such a window may work on the active composition for minutes, and then write its results into it.
  const { openModalCount, foreignModalCount } = ModalGate.get()
  if (openModalCount > foreignModalCount)
    return 'The user is working in the Track Motion, Rigid Body or footage window.'
  const isWorking = useBootScreen.get().active || TaskList.get().tasks.some(({ blocking }) => blocking)
  return isWorking ? 'The editor is loading or converting something.' : null
}

async function edit(tool: McpTool, args: ToolArguments): Promise<unknown> {
  const limit = Date.now() + WAIT_FOR_EDITOR_MS
  for (let reason = whatBlocksEdits(); reason; reason = whatBlocksEdits()) {
    if (Date.now() >= limit) throw new McpToolError(`${reason} Nothing was changed; try again when that is finished.`)
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
  }
  const result = tool.ownsHistory ? tool.run(args) : runAsClient(() => runInUndoBatch(() => tool.run(args)))
  showStatusMessage(`MCP: ${tool.title}`)
  return result
}

const failure = (text: string): McpToolResult => ({ content: [{ type: 'text', text }], isError: true })

/** Runs one call of a client; an edit is one undo step. Never fails: what went wrong is the result. */
export async function McpToolDispatcher(
  name: string,
  given: unknown,
  { readOnly = false } = {},
): Promise<McpToolResult> {
  const tool = McpToolsByName.get(name)
  if (!tool) return failure(`Unknown tool "${name}".`)
  if (readOnly && !tool.readOnly) {
    return failure('Read-only access is enabled. Ask the user to allow edits in Preferences → MCP Server.')
  }
  try {
    const args = checkToolArguments(tool, given ?? {})
    const result = await (tool.readOnly ? tool.run(args) : edit(tool, args))
    if (result instanceof McpRawResult) return result.result
    return { content: [{ type: 'text', text: JSON.stringify(result, null, 2) }] }
  } catch (error) {
    return failure(error instanceof McpToolError ? error.message : `${tool.title} failed: ${errorMessage(error)}`)
  }
}
