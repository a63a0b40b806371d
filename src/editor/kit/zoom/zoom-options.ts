import type { SelectOption } from '../select-menu/select-options.ts'

/** A number of screen pixels per composition pixel, or as large as the panel allows. */
export type ViewZoom = 'fit' | number

const ZOOM_PRESETS = [0.125, 0.25, 0.5, 0.75, 1, 1.5, 2, 4] as const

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
