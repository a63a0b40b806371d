import { Suspense, type ReactNode } from 'react'
import { useModalWindow } from '../use-modal-window.ts'
import { useWindowKeys } from './window-keys.ts'

interface LazyWindowProps {
  onClose: () => void
  /** A modal window that is loaded when it is first opened. */
  children: ReactNode
}

/** Until the window has loaded, Escape already closes it, and no key reaches the editor. */
export function LazyWindow({ onClose, children }: LazyWindowProps) {
  return <Suspense fallback={<LoadingWindow onClose={onClose} />}>{children}</Suspense>
}

function LoadingWindow({ onClose }: Pick<LazyWindowProps, 'onClose'>) {
  useModalWindow()
  useWindowKeys(true, { Escape: onClose, Enter: () => {} })
  return null
}
