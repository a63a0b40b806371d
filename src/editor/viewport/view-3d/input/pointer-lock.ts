import type { Vec2 } from '../../../../document/records/value-types.ts'
import { consumeEvent } from './view-3d-keys.ts'

interface LockedPointer {
  /** By how much the mouse has moved, with the lock or without. */
  move: (by: Vec2, event: PointerEvent, isLocked: boolean) => void
  /** The browser takes Escape for itself while it holds the pointer, and only gives the pointer back. */
  escape: () => void
  /** The window has lost the focus. */
  leave: () => void
}

/**
 * Follows the mouse without the edges of the screen, until the signal ends it. Where the lock is refused, ordinary
 * moves serve, from `start` in the window if that is known.
 */
export function followLockedPointer(
  canvas: HTMLElement,
  signal: AbortSignal,
  start: Vec2 | null,
  { move, escape, leave }: LockedPointer,
): void {
  const holdsLock = () => document.pointerLockElement === canvas
  const release = () => holdsLock() && document.exitPointerLock()
  let isLocked = false
  let skipsMove = false
  let last = start

  function follow(event: PointerEvent) {
    const { clientX: x, clientY: y, movementX, movementY } = event
    const from = last ?? { x, y }
    last = { x, y }
    if (!holdsLock()) return move({ x: x - from.x, y: y - from.y }, event, false)
    // Systems report it as a movement when they put the pointer back to the middle.
    const isJump =
      Math.max(Math.abs(movementX), Math.abs(movementY)) > Math.max(canvas.clientWidth, canvas.clientHeight) / 2
    if (isLocked && !skipsMove && !isJump) move({ x: movementX, y: movementY }, event, true)
    skipsMove = false
  }

  function noteLock() {
    const wasLocked = isLocked
    skipsMove = isLocked = holdsLock()
    if (wasLocked && !isLocked) (document.hasFocus() ? escape : leave)()
  }

  window.addEventListener('pointermove', follow, { signal, capture: true })
  window.addEventListener('blur', leave, { signal })
  document.addEventListener('pointerlockchange', noteLock, { signal })
  signal.addEventListener('abort', release)
  canvas.requestPointerLock().then(
    () => signal.aborted && release(),
    () => {},
  )
}

/** While the signal lasts, the left button confirms and the right one cancels. No press reaches anything else. */
export function takeMouseButtons(signal: AbortSignal, end: (isKept: boolean) => void): void {
  function press(event: PointerEvent) {
    consumeEvent(event)
    swallowRestOfPress()
    if (event.button === 0 || event.button === 2) end(event.button === 0)
  }
  window.addEventListener('pointerdown', press, { signal, capture: true })
}

/** Some systems open the context menu with the press, others with the release. */
function swallowRestOfPress() {
  const listeners = new AbortController()
  const options = { signal: listeners.signal, capture: true }
  for (const type of ['click', 'auxclick', 'contextmenu']) window.addEventListener(type, consumeEvent, options)
  window.addEventListener('pointerup', () => setTimeout(() => listeners.abort()), options)
  // The release may have happened in another window.
  window.addEventListener('pointerdown', () => listeners.abort(), options)
}
