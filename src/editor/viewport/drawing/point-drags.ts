import type { OverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { lockDeltaToAxis } from '../../services/viewport-input-state.ts'
import type { BoxDrag, PointerSample } from './box-drag.ts'
import { isInMarquee, marqueeRect } from './marquee-rect.ts'
import type { PointSelection } from './point-selection.ts'

/** How near the pointer has to be to a point, in screen pixels. */
const REACH = 10
/** How far a drag has to go before it is none any more, in screen pixels. */
export const DRAG_THRESHOLD = 3

/** A point where it is seen; null behind the camera. */
interface PlacedPoint {
  id: string
  at: Vec2 | null
}

/** Screen pixels from the point; infinite beyond the reach of a press. */
export function pressDistance(at: Vec2 | null, { x, y }: Vec2, scale: number): number {
  const distance = at ? Math.hypot(at.x - x, at.y - y) * scale : Infinity
  return distance <= REACH ? distance : Infinity
}

/** How far a drag has gone in the layer's own pixels, with Shift along one of its axes. Null beside its plane. */
export function wayOnLayer(mapper: OverlayMapper, start: Vec2, { point, shiftKey }: PointerSample): Vec2 | null {
  const from = mapper.toLocal(start)
  const to = mapper.toLocal(point)
  if (!from || !to) return null
  const way = { x: to.x - from.x, y: to.y - from.y }
  return shiftKey ? lockDeltaToAxis(way.x, way.y) : way
}

/** Moves the selected points. A click on one of several selected ones leaves it alone. */
export function createPointDrag(
  selection: PointSelection,
  pressed: { id: string; wasSelected: boolean },
  move: (pointer: PointerSample) => void,
): BoxDrag {
  return {
    threshold: DRAG_THRESHOLD,
    update(pointer) {
      move(pointer)
      return {}
    },
    end: (hasMoved) => {
      if (!hasMoved && pressed.wasSelected) selection.select([pressed.id])
    },
  }
}

/** Selects the points in a rectangle instead of those that were selected. */
export function createPointMarquee(
  selection: PointSelection,
  start: Vec2,
  points: readonly PlacedPoint[],
  click: () => void,
): BoxDrag {
  const before = selection.ids
  return {
    threshold: DRAG_THRESHOLD,
    update({ point }) {
      const marquee = marqueeRect(start, point)
      selection.select(points.filter(({ at }) => isInMarquee(at, marquee)).map(({ id }) => id))
      return { marquee }
    },
    end: (hasMoved) => {
      if (!hasMoved) click()
    },
    cancel: () => selection.select(before),
  }
}
