import { ContextMenuStore, type MenuAction, openContextMenu } from '../context-menu/context-menu-store.ts'
import { modifierKeyPrefix } from '../platform.ts'
import { pasteText, runEditingCommand } from './text-field-keys.ts'

/**
 * The menu of the field that is being typed in, in place of the browser's. Other elements are left to answer, among them
 * code editors, which have a menu of their own.
 */
export function openTextFieldMenu(event: MouseEvent): void {
  const field = document.activeElement
  if (!(field instanceof HTMLElement && event.target instanceof Node && field.contains(event.target))) return
  const isBox =
    field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && field.selectionStart !== null)
  if (!isBox) return
  const hasSelection = field.selectionStart !== field.selectionEnd
  const isWritable = field.matches(':read-write')
  const item = (label: string, key: string, isPossible: boolean, run: () => void): MenuAction => ({
    label,
    shortcut: `${modifierKeyPrefix()}${key}`,
    disabled: !isPossible,
    onSelect: () => {
      field.focus()
      run()
    },
  })
  openContextMenu(event, [
    item('Cut', 'X', hasSelection && isWritable, () => runEditingCommand('cut')),
    item('Copy', 'C', hasSelection, () => runEditingCommand('copy')),
    item('Paste', 'V', isWritable, () => void pasteText(field)),
    { type: 'separator' },
    item('Select All', 'A', true, () => runEditingCommand('selectAll')),
  ])
  keepFocusWhileMenuIsOpen()
}

/** Many fields end their editing when they lose the focus. */
function keepFocusWhileMenuIsOpen() {
  const keepFocus = (press: MouseEvent) => {
    if (press.target instanceof Element && press.target.closest('[role="menu"]')) press.preventDefault()
  }
  window.addEventListener('mousedown', keepFocus, true)
  const stopWaiting = ContextMenuStore.subscribe(() => {
    window.removeEventListener('mousedown', keepFocus, true)
    stopWaiting()
  })
}
