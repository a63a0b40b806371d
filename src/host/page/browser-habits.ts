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
const isControl = ({ key }: KeyboardEvent) => key === 'Control' || key === 'Meta'

/** Makes the window behave as an application's: what the editor leaves unanswered doesn't fall to the browser. */
export function suppressBrowserHabits() {
  answerLast('keydown', (event) => {
    const codes = event.ctrlKey || event.metaKey ? WITH_CONTROL : ALONE
    if (codes.has(event.code)) event.preventDefault()
  })
  answerLast('contextmenu', (event) => {
    const isText =
      event.target instanceof HTMLElement && event.target.closest('input, textarea, [contenteditable="true"]')
    if (!isText) event.preventDefault()
  })
  // A file dropped beside its target would replace the editor.
  answerLast('dragover', refuseDrop)
  answerLast('drop', refuseDrop)

  // Only while the key is down, because such a listener slows all scrolling.
  const release = () => removeEventListener('wheel', keepZoom)
  addEventListener(
    'keydown',
    (event) => isControl(event) && addEventListener('wheel', keepZoom, { passive: false }),
    true,
  )
  addEventListener('keyup', (event) => isControl(event) && release(), true)
  addEventListener('blur', release)
}

/**
 * Listens after everybody else, who may take a cancelled event for one that is answered. The document hears of an event
 * just before the window does, when others that want to be last there have taken their places.
 */
function answerLast<Type extends keyof WindowEventMap & keyof DocumentEventMap>(
  type: Type,
  answer: (event: WindowEventMap[Type]) => void,
) {
  const last = (event: WindowEventMap[Type]) => {
    if (!event.defaultPrevented) answer(event)
  }
  document.addEventListener(type, () => {
    removeEventListener(type, last)
    addEventListener(type, last)
  })
}

function refuseDrop(event: DragEvent) {
  event.preventDefault()
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
}

function keepZoom(event: WheelEvent) {
  if (event.ctrlKey || event.metaKey) event.preventDefault()
}
