import { createStore } from '../../base/observable-store.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { useStore } from '../kit/use-store.ts'

/** What remains of a drag's way while Shift holds it to one axis; a tie keeps x. */
export function lockDeltaToAxis(dx: number, dy: number): Vec2 {
  return Math.abs(dx) >= Math.abs(dy) ? { x: dx, y: 0 } : { x: 0, y: dy }
}

/** The point moved onto the horizontal or vertical line through `start`, whichever is nearer. */
export function lockPointToAxis(start: Vec2, point: Vec2): Vec2 {
  const { x, y } = lockDeltaToAxis(point.x - start.x, point.y - start.y)
  return { x: start.x + x, y: start.y + y }
}

const hovered = createStore<{ id: string | null }>({ id: null })

/** The layer under the pointer, in whichever panel it is. */
export const hoveredLayerStore = {
  get id(): string | null {
    return hovered.get().id
  },
  set: (id: string | null) => hovered.set({ id }),
  /** Leaves a hover alone that another panel has set since. */
  clear(id: string) {
    if (hovered.get().id === id) hovered.set({ id: null })
  },
}

export function useHoveredLayer(): string | null {
  return useStore(hovered, (state) => state.id)
}
