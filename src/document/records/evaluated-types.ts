import type { PropertyValue } from './value-types.ts'

export type EvaluatedParams = Record<string, PropertyValue>

/** An effect with every parameter's value at one time. */
export interface EvaluatedEffect {
  effectId: string
  instanceId: string
  params: EvaluatedParams
}
