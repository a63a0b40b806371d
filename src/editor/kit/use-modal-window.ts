import { useEffect } from 'react'
import { enterModalWindow } from '../state/modal-gate.ts'

/** For every modal window: while it is open, playback rests and the editor's shortcuts are off. */
export function useModalWindow(isOpen = true, { ownsPlayback = false }: { ownsPlayback?: boolean } = {}) {
  useEffect(() => (isOpen ? enterModalWindow({ ownsPlayback }) : undefined), [isOpen, ownsPlayback])
}
