import { createStore } from '../../base/observable-store.ts'
import { useStore } from './use-store.ts'

const store = createStore({ held: false })
let panned = false

/**
 * The key that plays when tapped and pans viewers while held. Its owner calls `resetPanned` and `setHeld(true)` when
 * it goes down, and toggles playback when it comes up unless `panned`. Viewers call `markPanned` once a pan has moved
 * more than 3 pixels.
 */
export const SpacePanState = {
  get held() {
    return store.get().held
  },
  get panned() {
    return panned
  },
  setHeld: (held: boolean) => store.set({ held }),
  markPanned: () => {
    panned = true
  },
  resetPanned: () => {
    panned = false
  },
}

export function useSpacePanHeld(): boolean {
  return useStore(store, (state) => state.held)
}
