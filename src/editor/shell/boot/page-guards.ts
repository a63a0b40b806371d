import { openTextFieldMenu } from '../../kit/clipboard/text-field-menu.ts'
import { isMacPlatform } from '../../kit/platform.ts'
import { isTextEntryElement } from '../../state/text-entry.ts'

/** Keeps the page from behaving like a document in a browser. Answers what ends that. */
export function installPageGuards(): () => void {
  const watchers = new AbortController()
  const { signal } = watchers
  holdScroll()
  window.addEventListener('scroll', holdScroll, { signal, passive: true })
  window.addEventListener('resize', holdScroll, { signal })
  // The middle button pans; it neither scrolls by itself nor opens or pastes anything.
  for (const type of ['mousedown', 'auxclick'] as const) {
    window.addEventListener(type, (event) => event.button === 1 && event.preventDefault(), { signal, capture: true })
  }
  for (const type of ['pointerdown', 'mousedown'] as const) {
    window.addEventListener(type, takeControlForRightButton, { signal, capture: true })
  }
  window.addEventListener('wheel', (event) => hasControl(event) && event.preventDefault(), { signal, passive: false })
  if (globalThis.quorvel) window.addEventListener('contextmenu', openTextFieldMenu, { signal, capture: true })
  // In the application's window the host keeps all keys from the browser.
  else window.addEventListener('keydown', refuseZoomKeys, { signal })
  window.addEventListener('contextmenu', keepBrowserMenuOut, { signal })
  for (const type of ['dragover', 'drop'] as const) window.addEventListener(type, refuseFiles, { signal })
  return () => watchers.abort()
}

const hasControl = (event: MouseEvent | KeyboardEvent) => event.ctrlKey || event.metaKey

/** On macOS a press with Ctrl asks for the menu, yet browsers report it as one of the left button. */
function takeControlForRightButton(event: MouseEvent) {
  if (event.button === 0 && event.ctrlKey && isMacPlatform()) Object.defineProperty(event, 'button', { value: 2 })
}

function refuseZoomKeys(event: KeyboardEvent) {
  if (hasControl(event) && '+=-_0'.includes(event.key)) event.preventDefault()
}

/** In a browser, text fields keep its menu: only that may paste there. */
function keepBrowserMenuOut(event: MouseEvent) {
  if (globalThis.quorvel || !isTextEntryElement(event.target)) event.preventDefault()
}

/** Focus and dragged text can scroll a page that has nothing to scroll. */
function holdScroll() {
  if (window.scrollX || window.scrollY) window.scrollTo(0, 0)
  for (const element of [document.documentElement, document.body]) {
    if (element.scrollTop) element.scrollTop = 0
    if (element.scrollLeft) element.scrollLeft = 0
  }
}

/** A file that no panel takes would replace the editor. */
function refuseFiles(event: DragEvent) {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}
