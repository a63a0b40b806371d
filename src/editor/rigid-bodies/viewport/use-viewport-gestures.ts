import { useState, type PointerEvent } from 'react'
import { vectorDistance } from '../../../document/geometry/vectors.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { capturePointer } from '../../kit/capture-pointer.ts'
import { SpacePanState } from '../../kit/space-pan-state.ts'
import { isAdditivePress } from '../layer-selection.ts'
import { layersInRect, pickLayer } from './scene-picking.ts'
import { toComp, type ViewportScene, type ViewTransform } from './viewport-scene.ts'

const DRAG_THRESHOLD_PX = 3

/** Points are in the viewport's pixels. */
type Gesture =
  | { kind: 'pan'; from: Vec2; startPan: Vec2 }
  /** `to` is null until the pointer has moved. */
  | { kind: 'marquee'; from: Vec2; to: Vec2 | null; isAdditive: boolean; base: readonly string[] }

interface GestureOptions extends ViewportScene {
  view: ViewTransform
  pan: Vec2
  onPan: (pan: Vec2) => void
  selectedIds: readonly string[]
  onSelect: (ids: readonly string[], isAdditive: boolean) => void
}

export function pointWithin(element: Element, { clientX, clientY }: { clientX: number; clientY: number }): Vec2 {
  const { left, top } = element.getBoundingClientRect()
  return { x: clientX - left, y: clientY - top }
}

/** Picking, the marquee and panning. */
export function useViewportGestures(options: GestureOptions) {
  const { view, pan, onPan, selectedIds, onSelect } = options
  const [gesture, setGesture] = useState<Gesture | null>(null)

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    const from = pointWithin(event.currentTarget, event)
    if (event.button === 1 || (event.button === 0 && SpacePanState.held)) {
      event.preventDefault()
      setGesture({ kind: 'pan', from, startPan: pan })
    } else if (event.button === 0) {
      const isAdditive = isAdditivePress(event)
      const hit = pickLayer(options, toComp(view, from), view.scale)
      if (hit !== null) return onSelect([hit], isAdditive)
      setGesture({ kind: 'marquee', from, to: null, isAdditive, base: isAdditive ? selectedIds : [] })
    } else return
    capturePointer(event.currentTarget, event.pointerId)
  }

  function onPointerMove(event: PointerEvent<HTMLElement>) {
    if (!gesture) return
    const { from } = gesture
    const to = pointWithin(event.currentTarget, event)
    const isFar = vectorDistance(from, to) > DRAG_THRESHOLD_PX
    if (gesture.kind === 'pan') {
      if (isFar) SpacePanState.markPanned()
      onPan({ x: gesture.startPan.x + to.x - from.x, y: gesture.startPan.y + to.y - from.y })
    } else if (isFar || gesture.to) {
      setGesture({ ...gesture, to })
      onSelect([...gesture.base, ...layersInRect(options, toComp(view, from), toComp(view, to))], false)
    }
  }

  function end() {
    if (gesture?.kind === 'marquee' && !gesture.to && !gesture.isAdditive) onSelect([], false)
    setGesture(null)
  }

  return { gesture, handlers: { onPointerDown, onPointerMove, onPointerUp: end, onPointerCancel: end } }
}
