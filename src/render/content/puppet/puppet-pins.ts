import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'

/** Where a pin holds the undeformed layer. The parameter of the effect that has its id says where it is now. */
export interface PuppetPin {
  id: string
  restX: number
  restY: number
}

interface PuppetPins {
  pins: PuppetPin[]
}

/** The value of a puppet's `meshData`, without pins when it is anything else. */
export function normalizePuppetPins(value: PropertyValue | undefined): PuppetPins {
  const pins = typeof value === 'object' && value ? (value as Partial<PuppetPins>).pins : undefined
  return Array.isArray(pins) ? (value as unknown as PuppetPins) : { pins: [] }
}

/** Pairs of x and y. Pins without a place of their own stay at rest. */
export function currentPinPlaces(pins: readonly PuppetPin[], params: EvaluatedParams): Float32Array {
  return Float32Array.from(
    pins.flatMap(({ id, restX, restY }) => {
      const place = (Object.hasOwn(params, id) ? params[id] : undefined) as Partial<Vec2> | undefined
      const { x, y } = typeof place === 'object' ? place : {}
      return [Number.isFinite(x) ? x! : restX, Number.isFinite(y) ? y! : restY]
    }),
  )
}
