import { memo, useRef, type KeyboardEvent, type PointerEvent, type RefObject } from 'react'
import { useInteractionLocked } from '../../services/interaction-lock.ts'
import { useEditor } from '../../kit/use-editor.ts'
import type { Guide } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { readViewGeometry, type ViewGeometry } from './use-view-geometry.ts'
import styles from './rulers.module.css'
import { isDrawingToolActive } from '../drawing/drawing-tools.ts'

type ClientPoint = Pick<PointerEvent, 'clientX' | 'clientY'>

/** The pointer in the composition; null without one. */
export function guidePosition(container: HTMLElement | null, scale: number, { clientX, clientY }: ClientPoint) {
  const geometry = readViewGeometry(container)
  if (!container || !geometry) return null
  const { left, top } = container.getBoundingClientRect()
  return { x: (clientX - left - geometry.compLeft) / scale, y: (clientY - top - geometry.compTop) / scale }
}

/** Whether the pointer is in the visible area, `band` pixels away from the edge that a guide comes from. */
export function isInView(container: HTMLElement, { clientX, clientY }: ClientPoint, axis?: Guide['axis'], band = 0) {
  const { left, top, right, bottom } = container.getBoundingClientRect()
  if (clientX < left || clientX > right || clientY < top || clientY > bottom) return false
  return axis === 'x' ? clientX > left + band : axis === 'y' ? clientY > top + band : true
}

function selectionNow() {
  const { selectedLayerIds, selectedKeyframes, selectedEffectIds } = editorStore.getState()
  return [selectedLayerIds, selectedKeyframes, selectedEffectIds]
}

interface GuidesProps {
  compId: string
  guides: readonly Guide[]
  containerRef: RefObject<HTMLElement | null>
  geometry: ViewGeometry
  scale: number
  /** What rulers cover. */
  band: number
  suspended: boolean
}

/** Lines of the composition to align layers with. Dragged out of the view, or with Delete, a guide is gone. */
export const Guides = memo(function Guides(props: GuidesProps) {
  const { compId, guides, containerRef, geometry, scale, band, suspended } = props
  const isLocked = useEditor(({ guidesLocked }) => guidesLocked)
  const isBusy = useInteractionLocked()
  const isDrawing = useEditor(isDrawingToolActive)
  const isFree = !isLocked && !isBusy && !suspended && !isDrawing
  const isHeld = (event: PointerEvent) => event.currentTarget.hasPointerCapture(event.pointerId)

  function move(event: PointerEvent, { id, axis }: Guide) {
    const at = isHeld(event) && guidePosition(containerRef.current, scale, event)
    if (at) editorStore.getState().moveGuide(compId, id, at[axis])
  }

  function drop(event: PointerEvent, { id }: Guide) {
    const container = containerRef.current
    if (isHeld(event) && container && !isInView(container, event)) editorStore.getState().removeGuide(compId, id)
  }

  const selection = useRef<unknown[]>([])
  const rememberSelection = () => void (selection.current = selectionNow())

  /** A guide that was just pressed or pulled out has the focus, but what was selected by keys since is meant instead. */
  function pressKey(event: KeyboardEvent, { id }: Guide) {
    if (!isFree || (event.key !== 'Delete' && event.key !== 'Backspace')) return
    if (selectionNow().some((selected, index) => selected !== selection.current[index])) return
    event.preventDefault()
    event.stopPropagation()
    editorStore.getState().removeGuide(compId, id)
  }

  return guides.map((guide) => {
    const { id, axis, pos } = guide
    const isVertical = axis === 'x'
    const at = (isVertical ? geometry.compLeft : geometry.compTop) + pos * scale
    const isShown = at >= band && at <= (isVertical ? geometry.width : geometry.height)
    return (
      <div
        key={id}
        role="separator"
        tabIndex={-1}
        data-guide={id}
        aria-orientation={isVertical ? 'vertical' : 'horizontal'}
        aria-label={`${isVertical ? 'Vertical' : 'Horizontal'} guide at ${Math.round(pos)}`}
        className={styles.guide}
        data-axis={axis}
        style={{
          ...(isVertical ? { left: Math.round(at), top: band } : { top: Math.round(at), left: band }),
          // A guide that is dragged out of sight still follows the pointer.
          opacity: isShown ? 1 : 0,
          pointerEvents: isFree && isShown ? 'auto' : 'none',
        }}
        aria-hidden={!isShown}
        onFocus={rememberSelection}
        onPointerDown={(event) => {
          rememberSelection()
          if (event.button === 0) event.currentTarget.setPointerCapture(event.pointerId)
        }}
        onKeyDown={(event) => pressKey(event, guide)}
        onPointerMove={(event) => move(event, guide)}
        onPointerUp={(event) => drop(event, guide)}
      />
    )
  })
})
