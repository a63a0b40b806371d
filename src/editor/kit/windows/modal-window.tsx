import { useRef } from 'react'
import { useModalWindow } from '../use-modal-window.ts'
import { FloatingWindow, type FloatingWindowProps } from './floating-window.tsx'
import { useModalFocus } from './focus-trap.ts'
import { ModalBackdrop } from './modal-backdrop.tsx'

type ModalWindowProps = Pick<
  FloatingWindowProps,
  'title' | 'onClose' | 'onConfirm' | 'draggable' | 'initialY' | 'children'
> & { width: number }

/** A floating window that has to be answered first: the editor beneath is dimmed and out of reach. */
export function ModalWindow({ initialY = 140, ...props }: ModalWindowProps) {
  const windowRef = useRef<HTMLDivElement>(null)
  useModalWindow()
  useModalFocus(windowRef)
  return (
    <>
      <ModalBackdrop onCancel={props.onClose} />
      <FloatingWindow
        {...props}
        modalRef={windowRef}
        initialX={Math.max(16, (innerWidth - props.width) / 2)}
        initialY={initialY}
      />
    </>
  )
}
