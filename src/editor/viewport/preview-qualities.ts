import { PREVIEW_FLOOR_SCALES } from '../../preview/performance-settings.ts'

/** How much of the composition's width and height the preview draws. */
export const PREVIEW_QUALITIES = [
  { label: 'Full', scale: 1 },
  { label: 'Half', scale: 0.5 },
  { label: 'Third', scale: 1 / 3 },
  { label: 'Quarter', scale: 0.25 },
] as const

/** What stands for the chosen quality while the preview has fallen below it; undefined otherwise. */
export function adaptiveQualityLabel(chosen: number, actual: number | null): string | undefined {
  if (actual === null || actual >= chosen) return undefined
  const step = PREVIEW_FLOOR_SCALES.find(({ scale }) => Math.abs(scale - actual) < 1e-6)
  return step && `[${step.name}]`
}
