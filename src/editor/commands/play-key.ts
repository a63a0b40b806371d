import { SpacePanState } from '../kit/space-pan-state.ts'
import { matchesShortcut } from './shortcuts.ts'

/**
 * The play key plays when it comes up, unless a view was panned while it was held. Answers who takes it when it goes
 * down, for a `takeKeys` with the same signal.
 */
export function watchPlayKey(signal: AbortSignal, togglePlayback: () => void): (event: KeyboardEvent) => boolean {
  /** The key that went down; modifiers that change meanwhile leave it the same. */
  let heldCode: string | null = null

  function letGo() {
    heldCode = null
    SpacePanState.setHeld(false)
  }

  function release(event: KeyboardEvent) {
    if (event.code !== heldCode) return
    letGo()
    event.preventDefault()
    event.stopPropagation()
    if (!SpacePanState.panned) togglePlayback()
  }

  window.addEventListener('keyup', release, { signal, capture: true })
  // Not captured: that would also hear every element that loses the focus.
  window.addEventListener('blur', letGo, { signal })
  signal.addEventListener('abort', letGo)
  return (event) => {
    if (!matchesShortcut(event, 'playback.toggle')) return false
    if (event.repeat) return true
    heldCode = event.code
    SpacePanState.setHeld(true)
    return true
  }
}
