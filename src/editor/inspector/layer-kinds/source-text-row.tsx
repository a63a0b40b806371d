/*
 * Shows the text of a layer in a box below its property row. The session made on mount ties the
 * box to the layer, while a second helper follows drags of the box's edge. The textarea is
 * uncontrolled: both work on the element directly, and both are ended when the layer changes or
 * the box goes away. The height cap outlives the box, as it is kept in the module.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import styles from './layer-kinds.module.css'
import { SourceTextSession } from './source-text-session.ts'

const LINE_HEIGHT_PX = 28
/** How tall the box of a long text gets, as the user has left it last. */
let heightCap = 132

export function SourceTextRow({ layerId }: { layerId: string }) {
  return (
    <PropertyRow
      layerId={layerId}
      path="props.text.content"
      label="Source Text"
      renderControl={() => null}
      below={() => <SourceTextBox key={layerId} layerId={layerId} />}
    />
  )
}

function SourceTextBox({ layerId }: { layerId: string }) {
  const ref = useRef<HTMLTextAreaElement>(null)
  // Fixed for the life of the box, so that React sees an unchanged style and leaves alone the
  // maxHeight set during resizing.
  const [cap] = useState(() => heightCap)
  useLayoutEffect(() => {
    const box = ref.current!
    const session = new SourceTextSession(box, layerId)
    const stopResizing = followResizing(box)
    return () => {
      stopResizing()
      session.close()
    }
  }, [layerId])
  return (
    <textarea
      ref={ref}
      className={styles.text}
      style={{ maxHeight: cap }}
      aria-label="Text content"
      title="Drag the bottom edge to change how tall this field can grow"
      dir="auto"
      rows={1}
      spellCheck={false}
    />
  )
}

/** The box is as tall as its text, up to a height that the user changes by dragging its edge. */
function followResizing(box: HTMLTextAreaElement): () => void {
  const listeners = new AbortController()
  const { signal } = listeners
  let pressedHeight: number | null = null

  function press() {
    // The current height is pinned before the cap is lifted, or a long text would make the box
    // jump to its full height.
    pressedHeight = box.offsetHeight
    box.style.height = `${pressedHeight}px`
    box.style.maxHeight = 'none'
  }

  function release() {
    // One press can end in both pointerup and mouseup; the second finds null and does nothing.
    if (pressedHeight === null) return
    const height = box.offsetHeight
    const isResized = Math.abs(height - pressedHeight) >= 1
    pressedHeight = null
    // A drag from 132 to 200 pixels makes 200 the new cap, and one down to 10 stops at 28.
    if (isResized) heightCap = Math.max(LINE_HEIGHT_PX, Math.round(height))
    else box.style.height = ''
    box.style.maxHeight = `${heightCap}px`
  }

  box.addEventListener('pointerdown', press, { signal })
  // Typing drops the pinned height.
  box.addEventListener('input', () => (box.style.height = ''), { signal })
  for (const type of ['pointerup', 'pointercancel', 'mouseup']) window.addEventListener(type, release, { signal })
  return () => listeners.abort()
}
