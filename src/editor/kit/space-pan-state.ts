import { createStore } from '../../base/observable-store.ts'
import { useStore } from './use-store.ts'

const store = createStore({ held: false })
let panned = false

/**
 * The key that plays when tapped and pans viewers while held. Viewers call `markPanned` once a pan has moved more than
 * 3 pixels.
 */
export const SpacePanState = {
  get held() {
    return store.get().held
  },
  /** Since the key went down. */
  get panned() {
    return panned
  },
  setHeld(held: boolean) {
    if (held) panned = false
    store.set({ held })
  },
  markPanned: () => {
    panned = true
  },
}

export function useSpacePanHeld(): boolean {
  return useStore(store, (state) => state.held)
}
