/** Keys with which the browser would open windows, tabs or dialogs of its own, zoom, or reload the page. */
const WITH_CONTROL = new Set(
  ['KeyD', 'KeyF', 'KeyG', 'KeyH', 'KeyJ', 'KeyN', 'KeyO', 'KeyP', 'KeyR', 'KeyS', 'KeyT', 'KeyU', 'F5'].concat([
    'Equal',
    'Minus',
    'Digit0',
    'NumpadAdd',
    'NumpadSubtract',
    'Numpad0',
  ]),
)
const ALONE = new Set(['F1', 'F3', 'F5', 'F6', 'F7'])

/** Makes the window behave as an application's: what the editor leaves unanswered doesn't fall to the browser. */
export function suppressBrowserHabits() {
  // On its way each key makes this the last listener of all: to the editor, a key that is taken is none of its own.
  document.addEventListener('keydown', () => {
    removeEventListener('keydown', keepKey)
    addEventListener('keydown', keepKey)
  })
  // Only while the key is down, because such a listener slows all scrolling.
  const release = () => removeEventListener('wheel', keepZoom)
  addEventListener('keyup', (event) => (event.key === 'Control' || event.key === 'Meta') && release())
  addEventListener('blur', release)

  // A file dropped beside its target would replace the editor.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })
  }
  addEventListener('contextmenu', (event) => {
    const isText =
      event.target instanceof HTMLElement && event.target.closest('input, textarea, [contenteditable="true"]')
    if (!isText) event.preventDefault()
  })
}

function keepKey(event: KeyboardEvent) {
  const hasControl = event.ctrlKey || event.metaKey
  if ((hasControl ? WITH_CONTROL : ALONE).has(event.code)) event.preventDefault()
  if (event.key === 'Control' || event.key === 'Meta') addEventListener('wheel', keepZoom, { passive: false })
}

function keepZoom(event: WheelEvent) {
  if (event.ctrlKey || event.metaKey) event.preventDefault()
}
