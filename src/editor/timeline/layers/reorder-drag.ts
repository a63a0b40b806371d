import { useRef, type PointerEvent } from 'react'
import { editorStore } from '../../state/editor-store.ts'
import type { TimelineLayerRowProps } from '../layer-row-types.ts'
import type { ClickGuard } from './click-guard.ts'
import { isPickRunning } from './layer-picks.ts'

/** In pixels, up or down. */
const THRESHOLD = 4

type ReorderProps = Pick<TimelineLayerRowProps, 'layer' | 'index' | 'onReorderStart' | 'onReorderMove' | 'onReorderEnd'>

/** Drags of a layer's name up and down the stack. The panel moves the layers; this tells it where the pointer is. */
export function useReorderDrag(props: ReorderProps, isLocked: boolean, clicks: ClickGuard) {
  const dragRef = useRef<{ startY: number; isActive: boolean } | null>(null)
  const { layer, index, onReorderStart, onReorderMove, onReorderEnd } = props

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    const state = editorStore.getState()
    if (event.button !== 0 || isLocked || isPickRunning(state)) return
    state.setActiveTool('select')
    const target = event.target as Element
    const name = target.closest<HTMLElement>('[data-layer-name]')
    if (!name || target.closest('button, input, [role="combobox"]')) return
    name.setPointerCapture(event.pointerId)
    dragRef.current = { startY: event.clientY, isActive: false }
  }

  function onPointerMove({ clientY }: PointerEvent) {
    const drag = dragRef.current
    if (!drag) return
    if (!drag.isActive) {
      if (Math.abs(clientY - drag.startY) < THRESHOLD) return
      drag.isActive = true
      clicks.ignoreNextClick()
      const { selectedLayerIds, selectLayers } = editorStore.getState()
      if (!selectedLayerIds.includes(layer.id)) selectLayers([layer.id])
      onReorderStart(layer.id, index)
    }
    onReorderMove(clientY)
  }

  function onPointerEnd() {
    const drag = dragRef.current
    dragRef.current = null
    if (drag?.isActive) onReorderEnd()
  }

  return {
    onPointerDown,
    onPointerMove,
    onPointerUp: onPointerEnd,
    onPointerCancel: onPointerEnd,
    onLostPointerCapture: onPointerEnd,
  }
}
