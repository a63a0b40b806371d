import { isModifierKey } from '../kit/key-events.ts'
import { isModalOpen } from '../state/modal-gate.ts'
import { isUndoBatchOpen } from '../state/undo-history.ts'

const LOOK_AGAIN_MS = 50

/**
 * Answers whether the user has gone on working since. What arrives then, such as a file that was read for seconds, takes
 * neither the selection nor the composition away: the rest of a title would be pressed as shortcuts. Answers to
 * questions are no such work.
 */
export function watchForWork(): () => boolean {
  let hasGoneOn = false
  const watchers = new AbortController()
  const options = { signal: watchers.signal, capture: true }
  function look(event: Event) {
    if (isModalOpen() || (event instanceof KeyboardEvent && isModifierKey(event))) return
    hasGoneOn = true
    watchers.abort()
  }
  for (const type of ['pointerdown', 'keydown', 'drop'] as const) window.addEventListener(type, look, options)
  return () => hasGoneOn
}

/** Waits for the end of a drag or the like: a change made now would be part of its undo step. */
export async function afterOpenStep(): Promise<void> {
  while (isUndoBatchOpen()) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
}
