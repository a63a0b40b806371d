import type { EffectParamDefinition } from '../../../document/effects/effect-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'

export const QUALITY_PARAM: EffectParamDefinition = {
  id: 'quality',
  name: 'Quality',
  type: 'enum',
  options: ['Low', 'Medium', 'High', 'Ultra'],
  static: true,
  default: 2,
}

/** How densely each quality samples, compared with High. */
const QUALITY_SCALES: readonly number[] = [0.25, 0.5, 1, 2]

export function qualityScale(value: PropertyValue | undefined): number {
  return typeof value === 'number' ? (QUALITY_SCALES[Math.round(value)] ?? 1) : 1
}

/** How far the grid of samples that sharpening compares a pixel with reaches to each side. */
const SHARPEN_GRID_BY_QUALITY: readonly number[] = [2, 3, 5, 8]

export function sharpenGridSize(value: PropertyValue | undefined): number {
  return typeof value === 'number' ? (SHARPEN_GRID_BY_QUALITY[Math.round(value)] ?? 5) : 5
}
