import type { EvaluatedParams } from './evaluated-types.ts'

/** An effect's number, or the default for one that is missing or not finite. */
export function numberParam(params: EvaluatedParams, id: string, fallback: number): number {
  const value = params[id]
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback
}
