import { useEffect, useRef, useState, type PointerEvent } from 'react'
import { startDragAutoScroll } from '../../kit/drag-auto-scroll.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isInteractionLocked } from '../../services/interaction-lock.ts'
import { startDragSession } from '../../kit/drag-session.ts'

/** In pixels of the window. */
interface MarqueeBox {
  left: number
  top: number
  width: number
  height: number
}

const MIN_DISTANCE_PX = 4
const NOT_EMPTY =
  '[data-fx-row], [data-fx-pinned], button, input, textarea, select, [role="combobox"], [role="slider"], [role="listbox"]'

function headersIn(area: HTMLElement, box: MarqueeBox): string[] {
  return [...area.querySelectorAll('[data-fx-header]')].flatMap((header) => {
    const rect = header.getBoundingClientRect()
    const isHit =
      rect.left < box.left + box.width &&
      rect.right > box.left &&
      rect.top < box.top + box.height &&
      rect.bottom > box.top
    return isHit ? header.getAttribute('data-fx-header')! : []
  })
}

/** A drag over an empty place of the panel selects the effects and sections whose headers it covers. */
export function useEffectMarquee() {
  const [box, setBox] = useState<MarqueeBox | null>(null)
  const stopRef = useRef<(() => void) | null>(null)
  useEffect(() => () => stopRef.current?.(), [])

  function start(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0 || isInteractionLocked() || (event.target as Element).closest(NOT_EMPTY)) return
    const area = event.currentTarget
    const clampPoint = (x: number, y: number) => {
      const { left, top, right, bottom } = area.getBoundingClientRect()
      return { x: Math.min(right, Math.max(left, x)), y: Math.min(bottom, Math.max(top, y)) }
    }
    const from = clampPoint(event.clientX, event.clientY)
    const kept = event.shiftKey ? editorStore.getState().selectedEffectIds : []
    let to = from
    let isMoving = false

    function select() {
      if (!isMoving) return
      const next = {
        left: Math.min(from.x, to.x),
        top: Math.min(from.y, to.y),
        width: Math.abs(to.x - from.x),
        height: Math.abs(to.y - from.y),
      }
      setBox(next)
      editorStore.getState().selectEffects([...kept, ...headersIn(area, next)])
    }

    const scroller = startDragAutoScroll(area, select, { axes: 'y' })
    function finish() {
      scroller.stop()
      stopRef.current = null
      setBox(null)
    }
    const stopSession = startDragSession({
      move(x, y) {
        to = clampPoint(x, y)
        isMoving ||= Math.hypot(to.x - from.x, to.y - from.y) >= MIN_DISTANCE_PX
        if (isMoving) scroller.update(x, y)
        select()
      },
      drop: finish,
      cancel: finish,
    })
    stopRef.current = () => {
      stopSession()
      scroller.stop()
    }
  }

  return { box, start }
}
