import { useRef, useState, type PointerEvent } from 'react'

interface Position {
  x: number
  y: number
}

/** Where the user left each window, until the page is loaded anew. */
const floatingWindowPositions = new Map<string, Position>()

/** As much of the top of a window that the user moves stays above the lower edge. */
const MIN_VISIBLE_HEIGHT = 48

/** In CSS, so that it also holds when the editor's window shrinks, and the place comes back when it grows again. */
function placeWithinView({ x, y }: Position, width: number, isWhole: boolean) {
  const top = `max(0px, min(${y}px, 100vh - ${MIN_VISIBLE_HEIGHT}px))`
  return {
    left: `max(0px, min(${x}px, 100vw - ${width}px))`,
    top,
    // Up by what would lie below the edge, however much the window holds.
    translate: isWhole ? `0 min(0px, 100vh - ${top} - 100%)` : undefined,
    width,
  }
}

/**
 * The style of the window, which never leaves the editor, and the handlers that make its header drag it. It is seen as a
 * whole until the user moves a part of it below the lower edge.
 */
export function useWindowPosition(initial: Position, width: number, persistKey?: string) {
  const [first] = useState(initial)
  const [moved, setMoved] = useState(() => (persistKey ? floatingWindowPositions.get(persistKey) : undefined))
  const grip = useRef<Position | null>(null)

  const endDrag = () => {
    grip.current = null
  }
  const dragHandlers = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if ((event.target as Element).closest('button')) return
      const { left, top } = event.currentTarget.getBoundingClientRect()
      grip.current = { x: event.clientX - left, y: event.clientY - top }
      event.currentTarget.setPointerCapture(event.pointerId)
    },
    onPointerMove(event: PointerEvent) {
      if (!grip.current) return
      const position = {
        x: Math.max(0, Math.min(event.clientX - grip.current.x, innerWidth - width)),
        y: Math.max(0, Math.min(event.clientY - grip.current.y, innerHeight - MIN_VISIBLE_HEIGHT)),
      }
      setMoved(position)
      if (persistKey) floatingWindowPositions.set(persistKey, position)
    },
    onPointerUp: endDrag,
    onPointerCancel: endDrag,
  }
  return { style: placeWithinView(moved ?? first, width, !moved), dragHandlers }
}
