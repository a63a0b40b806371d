import type { IdlePacer } from './idle-pacer.ts'
import type { InteractionTracker } from './interaction-tracker.ts'

/** Tells the tracker of all input that may edit something. Returns the function that ends it. */
export function followInput(
  interaction: InteractionTracker,
  pacer: IdlePacer | null,
  isNavigation: (event: Event) => boolean,
): () => void {
  const stop = new AbortController()
  const listen = (types: readonly string[], listener: (event: Event) => void) => {
    for (const type of types) window.addEventListener(type, listener, { capture: true, signal: stop.signal })
  }
  listen(['pointerdown', 'wheel', 'keydown'], (event) => {
    if (isNavigation(event)) return
    if (event.type === 'pointerdown') interaction.isPointerHeld = true
    interaction.noteActivity(performance.now())
    pacer?.noteActivity()
  })
  if (pacer) listen(['pointermove'], () => pacer.notePointerMove(performance.now()))
  listen(['pointerup', 'pointercancel', 'blur'], (event) => {
    // Elements lose the focus too.
    if (!interaction.isPointerHeld || (event.type === 'blur' && event.target !== window)) return
    interaction.isPointerHeld = false
    interaction.noteActivity(performance.now())
  })
  return () => stop.abort()
}
