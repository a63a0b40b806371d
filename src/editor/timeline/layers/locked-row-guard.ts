import type { MouseEvent, PointerEvent, SyntheticEvent } from 'react'
import { editorStore } from '../../state/editor-store.ts'
import { isPickRunning } from './layer-picks.ts'
import { blinkLock } from './lock-blink.ts'

/** What a locked row still lets the user do. */
const ALWAYS_OPEN = '[data-lock-toggle], [data-solo-toggle], [data-expand-toggle]'
const CONTROLS = 'button, input, select, [role="combobox"], [data-layer-name]'

function isRefused(event: MouseEvent): boolean {
  const { target } = event
  if (event.button === 2 || isPickRunning(editorStore.getState())) return false
  return !(target instanceof Element && target.closest(ALWAYS_OPEN))
}

function refuse(event: SyntheticEvent<HTMLElement>) {
  event.preventDefault()
  event.stopPropagation()
  blinkLock(event.currentTarget)
}

const refuseClick = (event: MouseEvent<HTMLElement>) => isRefused(event) && refuse(event)

/** Presses that the row's own parts refuse, such as those on the bar, pass on to the panel. */
function refusePress(event: PointerEvent<HTMLElement>) {
  const isOnControl = event.target instanceof Element && event.target.closest(CONTROLS) !== null
  if (isOnControl && isRefused(event)) refuse(event)
}

/** Handlers that see each event of a locked row before its parts do. */
export const LOCKED_ROW_HANDLERS = {
  onClickCapture: refuseClick,
  onDoubleClickCapture: refuseClick,
  onPointerDownCapture: refusePress,
}
