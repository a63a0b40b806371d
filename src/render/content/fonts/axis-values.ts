import type { FontAxes } from '../../../document/records/layer-types.ts'
import type { FontAxis } from './font-file-parser.ts'
import { familyAxisLookup, type AxisLookup } from './font-registry.ts'

/** Positions that an axis can take, so that an animation uses few faces again and again. */
const AXIS_STEPS = 200
/** The range of an axis that no font is known to have. */
const UNKNOWN_RANGE = 1000

/** Own axes rule out all others; a family that only has a similar name may have more. */
function isAllowed(lookup: AxisLookup | undefined, tag: string): boolean {
  return !lookup?.exact || lookup.byTag.has(tag)
}

function clampAxisValue(value: number, axis: FontAxis | undefined): number {
  if (!Number.isFinite(value)) return axis?.default ?? 0
  return axis ? Math.min(axis.max, Math.max(axis.min, value)) : value
}

/** The axes that a style draws with, or undefined when it needs none. `offsets` are added by animators. */
export function resolveAxisValues(
  family: string,
  styleAxes?: FontAxes,
  weight?: number,
  offsets?: FontAxes,
): FontAxes | undefined {
  const lookup = familyAxisLookup(family)
  const values = new Map<string, number>()
  for (const [tag, value] of Object.entries(styleAxes ?? {})) {
    if (Number.isFinite(value) && isAllowed(lookup, tag)) values.set(tag, clampAxisValue(value, lookup?.byTag.get(tag)))
  }
  const weightAxis = lookup?.byTag.get('wght')
  const takesWeight = weightAxis !== undefined || (!lookup?.exact && values.size > 0)
  if (weight !== undefined && Number.isFinite(weight) && takesWeight) {
    values.set('wght', clampAxisValue(weight, weightAxis))
  }
  for (const [tag, offset] of Object.entries(offsets ?? {})) {
    if (!Number.isFinite(offset) || offset === 0 || !isAllowed(lookup, tag)) continue
    const axis = lookup?.byTag.get(tag)
    values.set(tag, clampAxisValue((values.get(tag) ?? axis?.default ?? 0) + offset, axis))
  }
  return values.size ? Object.fromEntries(values) : undefined
}

export function quantizeAxisValues(family: string, values: FontAxes): FontAxes {
  const lookup = familyAxisLookup(family)
  const quantized: FontAxes = {}
  for (const [tag, value] of Object.entries(values)) {
    if (!Number.isFinite(value) || !isAllowed(lookup, tag)) continue
    quantized[tag] = quantize(value, lookup?.byTag.get(tag))
  }
  return quantized
}

function quantize(value: number, axis: FontAxis | undefined): number {
  if (!axis) return roundTo(value, 2)
  const step = (axis.max - axis.min) / AXIS_STEPS
  if (step <= 0) return axis.min
  return roundTo(axis.min + Math.round((clampAxisValue(value, axis) - axis.min) / step) * step, 4)
}

function roundTo(value: number, decimals: number): number {
  const factor = 10 ** decimals
  return Math.round(value * factor) / factor
}

/** The values that differ from the font's own, clamped; undefined when there are none. */
export function nonDefaultAxisValues(values: FontAxes | undefined, axes: readonly FontAxis[]): FontAxes | undefined {
  const kept: [string, number][] = []
  for (const axis of axes) {
    const value = values?.[axis.tag]
    if (value === undefined || !Number.isFinite(value)) continue
    const clamped = clampAxisValue(value, axis)
    if (Math.abs(clamped - axis.default) > 1e-6) kept.push([axis.tag, clamped])
  }
  return kept.length ? Object.fromEntries(kept) : undefined
}

export function hasAxisOffsets(values: FontAxes | undefined): boolean {
  return values !== undefined && Object.values(values).some((value) => Number.isFinite(value) && value !== 0)
}

/** How far two sets lie apart on the axis where they differ most, as a fraction of that axis. */
export function axisDistance(family: string, a: FontAxes, b: FontAxes): number {
  const lookup = familyAxisLookup(family)
  let distance = 0
  for (const tag of new Set([...Object.keys(a), ...Object.keys(b)])) {
    const axis = lookup?.byTag.get(tag)
    const valueOf = (values: FontAxes) => {
      const value = values[tag]
      return value !== undefined && Number.isFinite(value) ? value : (axis?.default ?? 0)
    }
    const range = axis ? Math.max(1e-6, axis.max - axis.min) : UNKNOWN_RANGE
    distance = Math.max(distance, Math.abs(valueOf(a) - valueOf(b)) / range)
  }
  return distance
}

function sortedValues(values: FontAxes | undefined): [string, number][] {
  return Object.entries(values ?? {})
    .filter(([, value]) => Number.isFinite(value))
    .sort(([a], [b]) => a.localeCompare(b))
}

/** Equal for equal values, whatever their order. */
export function axesKey(values: FontAxes | undefined): string {
  return sortedValues(values)
    .map(([tag, value]) => `${tag}=${value}`)
    .join(',')
}

/** As CSS writes font variation settings. */
export function fontVariationSettingsValue(values: FontAxes | undefined): string {
  return sortedValues(values)
    .filter(([tag]) => tag.length === 4)
    .map(([tag, value]) => `"${tag}" ${value}`)
    .join(', ')
}
