import { isMacPlatform } from '../platform.ts'
import { isTextEntryElement } from '../../state/text-entry.ts'

const EDITING_COMMANDS = new Map([
  ['x', 'cut'],
  ['c', 'copy'],
  ['a', 'selectAll'],
])

/**
 * Cmd+X, C, V and A in text fields on macOS, where a window without an edit menu doesn't have them. Answers whether
 * it took the key.
 */
export function handleMacTextFieldShortcut(event: KeyboardEvent): boolean {
  const { metaKey, ctrlKey, altKey, shiftKey, target } = event
  if (!isMacPlatform() || !isTextEntryElement(target) || !metaKey || ctrlKey || altKey || shiftKey) return false
  const key = event.key.toLowerCase()
  if (key === 'v') {
    // Where the page may not read the clipboard, pasting is left to the browser.
    if (mayReadClipboard()) {
      event.preventDefault()
      void pasteText(target as HTMLElement)
    }
    return true
  }
  const command = EDITING_COMMANDS.get(key)
  if (!command) return false
  event.preventDefault()
  runEditingCommand(command)
  return true
}

/** The page's own command on the focused field. It keeps the field's undo history, unlike any other way. */
export function runEditingCommand(command: string, text?: string) {
  try {
    document.execCommand(command, false, text)
  } catch {
    // The command doesn't apply here.
  }
}

export async function pasteText(field: HTMLElement) {
  const text = await navigator.clipboard.readText().catch(() => '')
  if (text && field.contains(document.activeElement)) runEditingCommand('insertText', text)
}

let readPermission: PermissionStatus | null | undefined

/** Known from the second call on; until then the answer is no. */
function mayReadClipboard(): boolean {
  if (readPermission === undefined) {
    readPermission = null
    navigator.permissions.query({ name: 'clipboard-read' as PermissionName }).then(
      (status) => {
        readPermission = status
      },
      () => {},
    )
  }
  return readPermission?.state === 'granted'
}
