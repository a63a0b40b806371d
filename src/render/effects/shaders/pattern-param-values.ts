import { clamp } from '../../../base/clamp.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Color, Vec2 } from '../../../document/records/value-types.ts'
import { asColor, asFinite, asPoint } from '../catalogue/param-values.ts'

// Patterns are generated from their parameters alone: a value that makes no sense would spoil the whole picture.

export function bounded(params: EvaluatedParams, id: string, fallback: number, min: number, max: number): number {
  return clamp(asFinite(params[id], fallback), min, max)
}

/** In radians, of an angle that may go round any number of times. */
export function angleOf(params: EvaluatedParams, id: string, fallback = 0): number {
  return ((asFinite(params[id], fallback) % 360) * Math.PI) / 180
}

export function placeOf(params: EvaluatedParams, id: string): Vec2 {
  const { x, y } = asPoint(params[id])
  return { x: clamp(asFinite(x), -1e7, 1e7), y: clamp(asFinite(y), -1e7, 1e7) }
}

export function colorWithAlpha(params: EvaluatedParams, id: string, fallback: Readonly<Color>): number[] {
  const color = asColor(params[id], fallback)
  const channel = (name: 'r' | 'g' | 'b') => clamp(asFinite(color[name], fallback[name]), -65504, 65504)
  return [channel('r'), channel('g'), channel('b'), clamp(asFinite(color.a, fallback.a), 0, 1)]
}
