import type { Vec2 } from '../../document/records/value-types.ts'

type ClientPoint = Pick<PointerEvent, 'clientX' | 'clientY'>

/**
 * Where the pointer is in the composition. `surface` is any element that covers exactly the composition's frame;
 * points beside the frame have coordinates below 0 or beyond the composition's size.
 */
export function compPointOf(surface: Element, scale: number, { clientX, clientY }: ClientPoint): Vec2 {
  const { left, top } = surface.getBoundingClientRect()
  return { x: (clientX - left) / scale, y: (clientY - top) / scale }
}

/** Where a point of the composition is on the screen. */
export function clientPointOf(surface: Element, scale: number, { x, y }: Vec2): Vec2 {
  const { left, top } = surface.getBoundingClientRect()
  return { x: left + x * scale, y: top + y * scale }
}

const consumed = new WeakSet<Event>()

/** An overlay that handles a press says so, or the viewport takes it for a click on nothing and clears the selection. */
export function consumePress(event: Event): void {
  consumed.add(event)
}

export function isPressConsumed(event: Event): boolean {
  return consumed.has(event)
}
