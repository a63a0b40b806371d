import { useEffect } from 'react'
import { enterModalWindow, ModalGate } from '../state/modal-gate.ts'
import { useStore } from './use-store.ts'

/** For every modal window: while it is open, playback rests and the editor's shortcuts are off. */
export function useModalWindow(isOpen = true, { ownsPlayback = false }: { ownsPlayback?: boolean } = {}) {
  useEffect(() => (isOpen ? enterModalWindow({ ownsPlayback }) : undefined), [isOpen, ownsPlayback])
}

/** While it answers true, the editor's own playback controls do nothing. */
export function useForeignModalOpen(): boolean {
  return useStore(ModalGate, ({ foreignModalCount }) => foreignModalCount > 0)
}
