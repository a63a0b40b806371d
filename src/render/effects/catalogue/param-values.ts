import type { Color, PropertyValue, Vec2 } from '../../../document/records/value-types.ts'

// Evaluated parameters may be missing or of another type, in projects from elsewhere for example. Every packer reads
// them through these.

type MaybeValue = PropertyValue | undefined

const ORIGIN: Readonly<Vec2> = { x: 0, y: 0 }
const BLACK: Readonly<Color> = { r: 0, g: 0, b: 0, a: 1 }

function isRecord(value: MaybeValue): value is Exclude<PropertyValue, number | boolean | string> {
  return typeof value === 'object' && value !== null
}

export function asNumber(value: MaybeValue, fallback = 0): number {
  return typeof value === 'number' ? value : fallback
}

/** As `asNumber`, but NaN and infinity give the fallback too. */
export function asFinite(value: MaybeValue, fallback = 0): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback
}

export function asPoint(value: MaybeValue, fallback: Readonly<Vec2> = ORIGIN): Readonly<Vec2> {
  return isRecord(value) && 'x' in value ? (value as Vec2) : fallback
}

export function asColor(value: MaybeValue, fallback: Readonly<Color> = BLACK): Readonly<Color> {
  return isRecord(value) && 'r' in value ? (value as Color) : fallback
}

/** Turns a stored option into the number that a shader knows it by. */
export function optionCodeLookup(codes: readonly number[]): (value: MaybeValue) => number {
  const first = codes[0] ?? 0
  return (value) => (typeof value === 'number' ? (codes[Math.round(value)] ?? first) : first)
}
