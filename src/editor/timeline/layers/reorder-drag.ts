import type { PointerEvent } from 'react'
import { useDragRunner, type Drag } from '../../kit/drag-runner.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { TimelineLayerRowProps } from '../layer-row-types.ts'
import type { ClickGuard } from './click-guard.ts'
import { isPickRunning } from './layer-picks.ts'

/** In pixels, up or down. */
const THRESHOLD = 4

type ReorderProps = Pick<TimelineLayerRowProps, 'layer' | 'onReorderStart' | 'onReorderMove' | 'onReorderEnd'>

/** Drags of a layer's name up and down the stack. The panel moves the layers; this tells it where the pointer is. */
export function useReorderDrag(props: ReorderProps, isLocked: boolean, clicks: ClickGuard) {
  const runner = useDragRunner()
  const { layer, onReorderStart, onReorderMove, onReorderEnd } = props
  const drag: Drag = {
    hasBegun: (_, dy) => Math.abs(dy) >= THRESHOLD,
    start() {
      clicks.ignoreNextClick()
      const { selectedLayerIds, selectLayers } = editorStore.getState()
      if (!selectedLayerIds.includes(layer.id)) selectLayers([layer.id])
      onReorderStart(layer.id)
    },
    apply: ({ clientY }) => onReorderMove(clientY),
    end(outcome, hasMoved) {
      if (hasMoved) onReorderEnd(outcome === 'released')
    },
  }

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    const state = editorStore.getState()
    if (event.button !== 0 || isLocked || isPickRunning(state)) return
    state.setActiveTool('select')
    const target = event.target as Element
    const name = target.closest<HTMLElement>('[data-layer-name]')
    if (!name || target.closest('button, input, [role="combobox"]')) return
    runner.begin(drag, event, name)
  }

  return { ...runner.handlers, onPointerDown }
}
