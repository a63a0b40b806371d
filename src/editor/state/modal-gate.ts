import { createStore } from '../../base/observable-store.ts'
import { getState, setState } from './store-state.ts'

/** The modal windows that are open. A foreign one is one without a playback of its own. */
export const ModalGate = createStore({ openModalCount: 0, foreignModalCount: 0 })

export function isModalOpen(): boolean {
  return ModalGate.get().openModalCount > 0
}

export function isForeignModalOpen(): boolean {
  return ModalGate.get().foreignModalCount > 0
}

/** To be called when a modal window is shown; answers what to call when it is gone. Stops the playback. */
export function enterModalWindow({ ownsPlayback = false } = {}): () => void {
  const change = (by: number) =>
    ModalGate.set(({ openModalCount, foreignModalCount }) => ({
      openModalCount: openModalCount + by,
      foreignModalCount: foreignModalCount + (ownsPlayback ? 0 : by),
    }))
  change(1)
  if (getState().isPlaying) setState({ isPlaying: false })
  let isOpen = true
  return () => {
    if (isOpen) change(-1)
    isOpen = false
  }
}
