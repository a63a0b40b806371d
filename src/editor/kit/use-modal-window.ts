import { useEffect } from 'react'
import { enterModalWindow, ModalGate } from '../state/modal-gate.ts'
import { useStore } from './use-store.ts'

/** For every modal window: while it is open, playback rests and the editor's shortcuts are off. */
export function useModalWindow(isOpen = true, { ownsPlayback = false }: { ownsPlayback?: boolean } = {}) {
  useEffect(() => (isOpen ? enterModalWindow({ ownsPlayback }) : undefined), [isOpen, ownsPlayback])
}

/** Whether a window without a playback of its own is open, which holds that of the editor. */
export function useForeignModalOpen(): boolean {
  return useStore(ModalGate, (state) => state.foreignModalCount > 0)
}
