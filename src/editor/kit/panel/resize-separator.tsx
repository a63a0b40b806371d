import { useEffect, useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { capturePointer } from '../capture-pointer.ts'
import { classNames } from '../class-names.ts'
import styles from './resize-separator.module.css'

interface ResizeSeparatorProps {
  /** A vertical line stands between columns. */
  orientation: 'vertical' | 'horizontal'
  /** The size that the drag changes. */
  value: number
  /** Told the way since the press and the value then, from which the owner derives the new size. */
  onResize: (delta: number, startValue: number) => void
  /** After the release or a step by key; not after a drag that the system has cancelled. */
  onResizeEnd?: () => void
  onDoubleClick?: () => void
  /** With both limits, the keyboard resizes as well. */
  min?: number
  max?: number
  title?: string
  'aria-label': string
  className?: string
}

/** Lies between two panes and resizes them by dragging. */
export function ResizeSeparator(props: ResizeSeparatorProps) {
  const { orientation, value, onResize, onResizeEnd, onDoubleClick, min, max } = props
  const hasRange = min !== undefined && max !== undefined
  const drag = useRef<{ start: number; value: number; showCursor: () => void } | null>(null)
  const position = (event: PointerEvent) => (orientation === 'vertical' ? event.clientX : event.clientY)
  useEffect(() => () => drag.current?.showCursor(), [])

  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    drag.current?.showCursor()
    drag.current = { start: position(event), value, showCursor: holdCursor(orientation) }
    capturePointer(event.currentTarget, event.pointerId)
  }

  function release() {
    drag.current?.showCursor()
    drag.current = null
  }

  function stepByKey(event: KeyboardEvent) {
    const step = event.shiftKey ? 40 : 10
    const keys = orientation === 'vertical' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
    const delta = new Map([...keys.map((key, index) => [key, index ? step : -step] as const), ['Home', min! - value]])
    if (!delta.has(event.key)) return
    event.preventDefault()
    event.stopPropagation()
    onResize(delta.get(event.key)!, value)
    onResizeEnd?.()
  }

  return (
    <div
      role="separator"
      aria-orientation={orientation}
      {...(hasRange && {
        tabIndex: 0,
        'aria-valuenow': Math.round(value),
        'aria-valuemin': Math.round(min),
        'aria-valuemax': Math.round(max),
        onKeyDown: stepByKey,
      })}
      title={props.title}
      aria-label={props['aria-label']}
      className={classNames(styles.separator, styles[orientation], props.className)}
      onPointerDown={press}
      onPointerMove={(event) => {
        if (drag.current) onResize(position(event) - drag.current.start, drag.current.value)
      }}
      onPointerUp={() => {
        if (drag.current) onResizeEnd?.()
        release()
      }}
      onPointerCancel={release}
      onDoubleClick={onDoubleClick}
    />
  )
}

/** Keeps the cursor of the separator over the whole page. Answers what ends that. */
function holdCursor(orientation: 'vertical' | 'horizontal'): () => void {
  const classes = ['is-resizing', orientation === 'vertical' ? 'cursor-col-resize' : 'cursor-row-resize']
  document.body.classList.add(...classes)
  return () => document.body.classList.remove(...classes)
}
