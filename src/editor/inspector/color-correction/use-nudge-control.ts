import { useState, type KeyboardEvent, type PointerEvent } from 'react'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { useDragRunner } from '../../kit/drag-runner.ts'
import { useKeyHistoryGesture } from '../../kit/history-gesture.ts'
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
  /** A double click brings it here. */
  center: Value
  dragged: (value: Value, pixels: Vec2) => Value
  /** Null for a direction that the control doesn't have. */
  stepped: (value: Value, direction: Vec2, isFine: boolean) => Value | null
  commit: (value: Value, isDragged: boolean) => void
}

/** A control that is pushed from where it is, like a trackball, instead of following the pointer. */
export function useNudgeControl<Value>({ value, center, dragged, stepped, commit }: NudgeRules<Value>) {
  const runner = useDragRunner()
  const keyGesture = useKeyHistoryGesture()
  const guard = usePressFocusGuard()
  const [isDragging, setIsDragging] = useState(false)

  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return
    const control = event.currentTarget
    let present = value
    let { clientX: x, clientY: y } = event
    guard.markPointerPress()
    setIsDragging(true)
    runner.begin(
      {
        hasBegun: () => true,
        isEndless: true,
        apply(pointer) {
          const scale = isFineModifier(pointer) ? FINE_DRAG : 1
          const way = { x: scale * (pointer.clientX - x), y: scale * (y - pointer.clientY) }
          if (way.x === 0 && way.y === 0) return
          ;({ clientX: x, clientY: y } = pointer)
          present = dragged(present, way)
          commit(present, true)
        },
        end() {
          guard.releaseAfterDrag(control)
          setIsDragging(false)
        },
      },
      event,
      control,
    )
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
    ...runner.handlers,
    onPointerDown: press,
    onDoubleClick() {
      runner.takeBackClicks()
      commit(center, false)
    },
    onKeyDown: stepByKey,
    onFocus: () => guard.markFocus(runner.isRunning),
    onBlur: guard.markBlur,
  }
}
