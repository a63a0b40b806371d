import { SpacePanState } from '../kit/space-pan-state.ts'
import { isForeignModalOpen } from '../state/modal-gate.ts'
import { isTextEntryElement } from '../state/text-entry.ts'
import { matchesShortcut } from './shortcuts.ts'

interface ToolWindowKeys {
  /** Hears a key before all controls, and answers whether it was the window's. */
  runKey: (event: KeyboardEvent) => boolean
  /** Hears the keys that no control has used. */
  runUnusedKey?: (event: KeyboardEvent) => void
  /** The play key came up, and the view wasn't panned while it was held. */
  togglePlayback: () => void
}

const OPEN_POPUP = '[data-takes-escape]:not([role="dialog"], [role="tooltip"])'

/** A field that is typed into, an open list or menu, or a question above the window. */
function isForOthers(event: KeyboardEvent): boolean {
  const hasPopup = document.querySelector(OPEN_POPUP) !== null
  return event.defaultPrevented || isTextEntryElement(event.target) || hasPopup || isForeignModalOpen()
}

function consume(event: KeyboardEvent) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Gives a tool window the keys, wherever the focus is, and keeps them from the editor. Answers what ends the watch. */
export function watchToolWindowKeys({ runKey, runUnusedKey, togglePlayback }: ToolWindowKeys): () => void {
  let heldCode: string | null = null

  function press(event: KeyboardEvent) {
    if (isForOthers(event)) return
    const isPlayKey = matchesShortcut(event, 'playback.toggle')
    if (isPlayKey || runKey(event)) consume(event)
    if (!isPlayKey || event.repeat) return
    heldCode = event.code
    SpacePanState.resetPanned()
    SpacePanState.setHeld(true)
  }

  function takeRest(event: KeyboardEvent) {
    if (isForOthers(event)) return
    event.stopPropagation()
    runUnusedKey?.(event)
  }

  function letGo() {
    heldCode = null
    SpacePanState.setHeld(false)
  }

  function release(event: KeyboardEvent) {
    if (event.code !== heldCode) return
    letGo()
    consume(event)
    if (!SpacePanState.panned) togglePlayback()
  }

  const watchers = new AbortController()
  const { signal } = watchers
  window.addEventListener('keydown', press, { signal, capture: true })
  document.addEventListener('keydown', takeRest, { signal })
  window.addEventListener('keyup', release, { signal, capture: true })
  window.addEventListener('blur', letGo, { signal })
  return () => {
    watchers.abort()
    letGo()
  }
}
