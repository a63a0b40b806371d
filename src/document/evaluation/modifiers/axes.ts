import { isVector } from '../../geometry/vectors.ts'
import type { AxisName, ModifierAxis } from '../../records/property-types.ts'
import { isColor, isVec2, isVec3 } from '../../records/value-predicates.ts'
import type { Color, PropertyValue } from '../../records/value-types.ts'
import { clamp01 } from '../../color/color-conversions.ts'

/** Whether a modifier with this axis setting changes a component. Without a setting it changes all. */
export function axisAffected(axis: ModifierAxis | undefined, component: AxisName): boolean {
  return axis === undefined || axis === 'linked' || axis === 'unlinked' || axis === component
}

/** Keeps the components that are not in `axes` as they were. */
export function restrictToAxes(
  before: PropertyValue,
  after: PropertyValue,
  axes: readonly AxisName[] | undefined,
): PropertyValue {
  if (!axes || !isVector(before) || !isVector(after)) return after
  const x = axes.includes('x') ? after.x : before.x
  const y = axes.includes('y') ? after.y : before.y
  if (!isVec3(before) || !isVec3(after)) return { x, y }
  return { x, y, z: axes.includes('z') ? after.z : before.z }
}

export function addToColor(color: Color, r: number, g: number, b: number): Color {
  return { r: clamp01(color.r + r), g: clamp01(color.g + g), b: clamp01(color.b + b), a: color.a }
}

/**
 * Adds an amount per component: x to numbers, each to its own where the axis setting allows it, and x
 * to all three of a colour, within 0 to 1. Other values stay.
 */
export function addAmounts(
  value: PropertyValue,
  axis: ModifierAxis | undefined,
  x: number,
  y: number,
  z: number,
): PropertyValue {
  if (typeof value === 'number') return value + x
  if (isVec3(value)) {
    return {
      x: axisAffected(axis, 'x') ? value.x + x : value.x,
      y: axisAffected(axis, 'y') ? value.y + y : value.y,
      z: axisAffected(axis, 'z') ? value.z + z : value.z,
    }
  }
  if (isVec2(value)) {
    if (axis === 'z') return value
    return { x: axis === 'y' ? value.x : value.x + x, y: axis === 'x' ? value.y : value.y + y }
  }
  return isColor(value) ? addToColor(value, x, x, x) : value
}
