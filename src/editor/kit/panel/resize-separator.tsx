import { useEffect, useRef, type PointerEvent } from 'react'
import { classNames } from '../class-names.ts'
import styles from './resize-separator.module.css'

interface ResizeSeparatorProps {
  /** A vertical line stands between columns. */
  orientation: 'vertical' | 'horizontal'
  /** The size that the drag changes. */
  value: number
  /** Told the way since the press and the value then, from which the owner derives the new size. */
  onResize: (delta: number, startValue: number) => void
  onDoubleClick?: () => void
  'aria-label': string
  className?: string
}

/** Lies between two panes and resizes them by dragging. */
export function ResizeSeparator(props: ResizeSeparatorProps) {
  const { orientation, value, onResize, onDoubleClick } = props
  const drag = useRef<{ start: number; value: number; showCursor: () => void } | null>(null)
  const position = (event: PointerEvent) => (orientation === 'vertical' ? event.clientX : event.clientY)
  useEffect(() => () => drag.current?.showCursor(), [])

  function press(event: PointerEvent<HTMLElement>) {
    event.preventDefault()
    drag.current?.showCursor()
    drag.current = { start: position(event), value, showCursor: holdCursor(orientation) }
    try {
      event.currentTarget.setPointerCapture(event.pointerId)
    } catch {
      // The pointer is gone already.
    }
  }

  function release() {
    drag.current?.showCursor()
    drag.current = null
  }

  return (
    <div
      role="separator"
      aria-orientation={orientation}
      aria-label={props['aria-label']}
      className={classNames(styles.separator, styles[orientation], props.className)}
      onPointerDown={press}
      onPointerMove={(event) => {
        if (drag.current) onResize(position(event) - drag.current.start, drag.current.value)
      }}
      onPointerUp={release}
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
