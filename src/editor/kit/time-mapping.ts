/** Height of the time ruler, and width of the value ruler that the graph editor adds. */
export const TIMELINE_HEADER_SIZE = 28

/** Empty space after the end of the composition. */
const END_MARGIN = 20
const DRAG_PX_PER_DOUBLING = 150

/*
 * Everything drawn or hit in the timeline's time area goes through these functions, so that it lines up.
 * `pps` is the zoom in pixels per second, `inset` the margin before time 0 (`timelineInset`); x counts from the left
 * edge of the scrolled content.
 */

export function timelineInset(isGraphEditorOpen: boolean): number {
  return isGraphEditorOpen ? 48 : 20
}

export function timeToPixel(time: number, pps: number, inset: number): number {
  return inset + time * pps
}

/** Not clamped: left of the inset, times are negative. */
export function pixelToTime(x: number, pps: number, inset: number): number {
  return (x - inset) / pps
}

export function clientXToTime(
  clientX: number,
  areaLeft: number,
  labelWidth: number,
  scrollLeft: number,
  pps: number,
  inset: number,
): number {
  return pixelToTime(clientX - areaLeft - labelWidth + scrollLeft, pps, inset)
}

export function timelineContentWidth(duration: number, pps: number, inset: number): number {
  return timeToPixel(duration, pps, inset) + END_MARGIN
}

/** The zoom at which the whole duration, with its margins, fills the width. */
export function fitPixelsPerSecond(width: number, duration: number, inset: number): number {
  const room = width - inset - END_MARGIN
  return room > 0 && duration > 0 ? room / duration : 10
}

/** Keeps the time at `screenX` when it becomes the scroll position; negative before the start. */
export function scrollLeftForAnchor(time: number, screenX: number, pps: number, inset: number): number {
  return timeToPixel(time, pps, inset) - screenX
}

/** `value` is the one at the start of the drag, `dx` the whole way since then. */
export function zoomByDrag(value: number, dx: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value * 2 ** (dx / DRAG_PX_PER_DOUBLING)))
}
