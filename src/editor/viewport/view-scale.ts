import { MIN_VIEWER_SCALE } from '../kit/zoom/smooth-zoom-animator.ts'

export interface Size {
  width: number
  height: number
}

/** What rulers take of the area, at its top and its left. */
export const RULER_BAND = 20

/** However far the view is panned, so much of the composition stays in it. */
const KEPT_IN_VIEW = 80

/** Beside the fitted composition. The panel's border takes presses that come nearer. */
const FIT_MARGIN = 6

export function fitScale(area: Size, comp: Size, rulerBand: number): number {
  const taken = rulerBand + 2 * FIT_MARGIN
  const scale = Math.min((area.width - taken) / comp.width, (area.height - taken) / comp.height, 1)
  return Math.max(MIN_VIEWER_SCALE, scale)
}

/** The empty space beside the composition on each side. */
export function viewMargins(area: Size): { x: number; y: number } {
  return { x: Math.max(0, area.width - KEPT_IN_VIEW), y: Math.max(0, area.height - KEPT_IN_VIEW) }
}
