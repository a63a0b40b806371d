import { useEffect, useEffectEvent, type RefObject } from 'react'

/**
 * Closes a popup when the user presses or scrolls elsewhere, presses Escape or resizes the window. Its element carries
 * "data-takes-escape". Presses on the opener are its own: it also closes.
 */
export function usePopupClosing(
  popupRef: RefObject<Element | null>,
  onClose: () => void,
  openerRef?: RefObject<Element | null>,
  onEscape = onClose,
) {
  const close = useEffectEvent(onClose)
  const escape = useEffectEvent(onEscape)
  useEffect(() => {
    const contains = (ref: RefObject<Element | null> | undefined, target: EventTarget | null) =>
      target instanceof Node && (ref?.current?.contains(target) ?? false)
    const closeOnPress = ({ target }: Event) => {
      if (!contains(popupRef, target) && !contains(openerRef, target)) close()
    }
    // Panels also scroll by themselves, as to an effect that was just added.
    let isTurned = false
    const noteWheel = () => {
      isTurned = true
    }
    const closeOnScroll = ({ target }: Event) => {
      if (isTurned && !contains(popupRef, target)) close()
    }
    const closeOnEscape = (event: KeyboardEvent) => {
      // While an input method composes, Escape gives up its candidate.
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopImmediatePropagation()
      escape()
    }
    const closeOnResize = () => close()
    window.addEventListener('pointerdown', closeOnPress, true)
    window.addEventListener('wheel', noteWheel, { capture: true, passive: true })
    window.addEventListener('scroll', closeOnScroll, true)
    window.addEventListener('keydown', closeOnEscape, true)
    window.addEventListener('resize', closeOnResize)
    return () => {
      window.removeEventListener('pointerdown', closeOnPress, true)
      window.removeEventListener('wheel', noteWheel, true)
      window.removeEventListener('scroll', closeOnScroll, true)
      window.removeEventListener('keydown', closeOnEscape, true)
      window.removeEventListener('resize', closeOnResize)
    }
  }, [popupRef, openerRef])
}
