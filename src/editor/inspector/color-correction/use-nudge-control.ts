import { useEffect, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { startDragSession } from '../../kit/drag-session.ts'
import { useHistoryGesture, useKeyHistoryGesture } from '../../kit/history-gesture.ts'
import { isFineModifier } from '../../kit/key-events.ts'
import { usePressFocusGuard } from '../../kit/press-focus-guard.ts'

const FINE_DRAG = 0.25

const ARROWS: ReadonlyMap<string, Vec2> = new Map([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: 1 }],
  ['ArrowDown', { x: 0, y: -1 }],
])

/** Movements go right and up. */
interface NudgeRules<Value> {
  value: Value
  dragged: (value: Value, pixels: Vec2) => Value
  /** Null for a direction that the control doesn't have. */
  stepped: (value: Value, direction: Vec2, isFine: boolean) => Value | null
  commit: (value: Value, isDragged: boolean) => void
}

/** Keeps the edge of the screen from ending a long drag, where the browser allows it. Answers how to let go. */
function lockPointer(element: Element): () => void {
  const locked = element.requestPointerLock().catch(() => {})
  // The lock may be granted after the drag is over.
  return () => void locked.then(() => document.pointerLockElement === element && document.exitPointerLock())
}

/** A control that is pushed from where it is, like a trackball, instead of following the pointer. */
export function useNudgeControl<Value>({ value, dragged, stepped, commit }: NudgeRules<Value>) {
  const gesture = useHistoryGesture()
  const keyGesture = useKeyHistoryGesture()
  const guard = usePressFocusGuard()
  const [isDragging, setIsDragging] = useState(false)
  const endDrag = useRef<() => void>(undefined)
  useEffect(() => () => endDrag.current?.(), [])

  function press({ button, currentTarget }: PointerEvent<HTMLElement>) {
    if (button !== 0 || endDrag.current) return
    guard.markPointerPress()
    let present = value
    let unlock: (() => void) | undefined
    const end = () => {
      stop()
      unlock?.()
      gesture.close()
      guard.releaseAfterDrag(currentTarget)
      endDrag.current = undefined
      setIsDragging(false)
    }
    const stop = startDragSession({
      move(_x, _y, event) {
        if (event.movementX === 0 && event.movementY === 0) return
        unlock ??= lockPointer(currentTarget)
        const scale = isFineModifier(event) ? FINE_DRAG : 1
        present = dragged(present, { x: scale * event.movementX, y: -scale * event.movementY })
        gesture.open()
        commit(present, true)
      },
      drop: end,
      cancel: end,
    })
    endDrag.current = end
    setIsDragging(true)
  }

  function stepByKey(event: KeyboardEvent) {
    const direction = ARROWS.get(event.key)
    const next = direction && guard.ownsArrowKeys() ? stepped(value, direction, isFineModifier(event)) : null
    if (next === null) return
    event.preventDefault()
    event.stopPropagation()
    keyGesture.open()
    commit(next, false)
  }

  return {
    role: 'slider',
    tabIndex: 0,
    'data-dragging': isDragging || undefined,
    onPointerDown: press,
    onKeyDown: stepByKey,
    onFocus: () => guard.markFocus(endDrag.current !== undefined),
    onBlur: guard.markBlur,
  }
}
