import { MIN_VIEWER_SCALE } from '../kit/zoom/smooth-zoom-animator.ts'
import type { SelectOption } from '../kit/select-menu/select-options.ts'

export interface Size {
  width: number
  height: number
}

/** A number of screen pixels per composition pixel, or as large as the panel allows. */
export type ViewZoom = 'fit' | number

export const ZOOM_PRESETS = [0.125, 0.25, 0.5, 0.75, 1, 1.5, 2, 4] as const

/** What rulers take of the area, at its top and its left. */
export const RULER_BAND = 20

/** However far the view is panned, so much of the composition stays in it. */
const KEPT_IN_VIEW = 80

export function fitScale(area: Size, comp: Size, rulerBand: number): number {
  const scale = Math.min((area.width - rulerBand) / comp.width, (area.height - rulerBand) / comp.height, 1)
  return Math.max(MIN_VIEWER_SCALE, scale)
}

/** The empty space beside the composition on each side. */
export function viewMargins(area: Size): { x: number; y: number } {
  return { x: Math.max(0, area.width - KEPT_IN_VIEW), y: Math.max(0, area.height - KEPT_IN_VIEW) }
}

export function formatScale(scale: number): string {
  return `${Math.round(scale * 100)}%`
}

/** The presets, and the present scale when it is none of them. */
export function zoomOptions(zoom: ViewZoom, fit: number): SelectOption<ViewZoom>[] {
  const scales: number[] = [...ZOOM_PRESETS]
  if (zoom !== 'fit' && !scales.includes(zoom)) scales.push(zoom)
  return [
    { value: 'fit', label: `Fit (${formatScale(fit)})` },
    ...scales.map((scale) => ({ value: scale, label: formatScale(scale) })),
  ]
}
