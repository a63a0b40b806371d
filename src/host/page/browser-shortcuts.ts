/** Keys with which the browser would open windows, tabs or dialogs of its own, or reload the page. */
const withControl = new Set([
  'KeyD',
  'KeyG',
  'KeyH',
  'KeyJ',
  'KeyN',
  'KeyO',
  'KeyP',
  'KeyR',
  'KeyS',
  'KeyT',
  'KeyU',
  'F5',
])
const alone = new Set(['F1', 'F3', 'F5', 'F6', 'F7'])

/** Keeps the browser's own commands from answering a key that the editor left alone. */
export function keepBrowserShortcutsOut() {
  addEventListener('keydown', (event) => {
    const control = event.ctrlKey || event.metaKey
    if ((control ? withControl : alone).has(event.code)) event.preventDefault()
  })
}
