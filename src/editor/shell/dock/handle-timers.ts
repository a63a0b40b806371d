import { DockDragStore } from '../../state/dock/dock-drag-store.ts'

/** The pointer shows the handle near the top edge, and hides it below the handle, in pixels. */
const NEAR = 14
const FAR = 48
const DELAYS_MS = { show: 350, hide: 180, hidePressed: 120, hideOutside: 220 }

/** Tells whether the handle of a frame is to be shown, from where the pointer rests. Answers how to stop. */
export function watchHandleArea(frame: HTMLElement, setShown: (isShown: boolean) => void): () => void {
  let isShown = false
  let showTimer: ReturnType<typeof setTimeout> | undefined
  let hideTimer: ReturnType<typeof setTimeout> | undefined

  const cancelShow = () => {
    clearTimeout(showTimer)
    showTimer = undefined
  }
  const cancelHide = () => {
    clearTimeout(hideTimer)
    hideTimer = undefined
  }
  const change = (value: boolean) => {
    cancelShow()
    cancelHide()
    isShown = value
    setShown(value)
  }
  const showLater = () => {
    cancelHide()
    if (!isShown) showTimer ??= setTimeout(change, DELAYS_MS.show, true)
  }
  const hideLater = (delayMs: number) => {
    if (isShown) hideTimer ??= setTimeout(change, delayMs, false)
  }

  function followPointer({ target, buttons, clientY }: PointerEvent) {
    if (buttons !== 0 || DockDragStore.get().panel !== null) {
      cancelShow()
      return hideLater(DELAYS_MS.hidePressed)
    }
    if (target instanceof Element && target.closest('[data-dock-handle]')) return cancelHide()
    const distance = clientY - frame.getBoundingClientRect().top
    if (distance <= NEAR) return showLater()
    cancelShow()
    if (distance > FAR) hideLater(DELAYS_MS.hide)
  }
  function leave() {
    cancelShow()
    hideLater(DELAYS_MS.hideOutside)
  }

  frame.addEventListener('pointermove', followPointer)
  frame.addEventListener('pointerleave', leave)
  return () => {
    cancelShow()
    cancelHide()
    frame.removeEventListener('pointermove', followPointer)
    frame.removeEventListener('pointerleave', leave)
  }
}
