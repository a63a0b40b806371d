import { useEffect, type RefObject } from 'react'
import type { Layer } from '../../../document/records/layer-types.ts'
import { useOnScreen } from '../../kit/on-screen.ts'
import { editorStore } from '../../state/editor-store.ts'
import { LAYER_NAME_SELECTOR } from '../element-markers.ts'

const FLASH: Keyframe = { background: 'color-mix(in oklch, var(--warning), transparent 45%)', color: 'var(--warning)' }

/** Points at the lock that keeps the user from what they tried, or at the name where locks are hidden. */
export function blinkLock(row: HTMLElement): void {
  const lock = row.querySelector<HTMLElement>('[data-lock-toggle]')
  const cell = lock?.offsetParent ? lock : row.querySelector(LAYER_NAME_SELECTOR)
  cell?.animate([FLASH, {}, FLASH, {}], { id: 'lock-blink', duration: 700, easing: 'ease-out' })
}

/** Other panels ask for it when they refuse to change a locked layer. */
export function useLockBlinkRequests(rowRef: RefObject<HTMLElement | null>, { id }: Layer): void {
  const isOnScreen = useOnScreen()
  useEffect(() => {
    if (!isOnScreen) return
    return editorStore.subscribe(({ lockBlinkRequest }, before) => {
      const isNew = lockBlinkRequest !== before.lockBlinkRequest && lockBlinkRequest?.layerId === id
      if (isNew && rowRef.current) blinkLock(rowRef.current)
    })
  }, [isOnScreen, id, rowRef])
}
