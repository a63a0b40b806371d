import type { Vec2 } from '../../document/records/value-types.ts'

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
  holder: Element,
  signal: AbortSignal,
  start: Vec2 | null,
  { move, escape, leave }: LockedPointer,
): void {
  const holdsLock = () => document.pointerLockElement === holder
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
    const isJump = Math.abs(movementX) > innerWidth / 3 || Math.abs(movementY) > innerHeight / 3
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
  holder.requestPointerLock().then(
    () => signal.aborted && release(),
    () => {},
  )
}
