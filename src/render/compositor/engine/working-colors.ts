import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { isColor } from '../../../document/records/value-predicates.ts'
import type { Color, Gradient, PropertyValue } from '../../../document/records/value-types.ts'

type Conversion = (color: Color) => Color

/** The effect with its colours as the frame's buffers hold them; the effect itself when it has none. */
export function effectInWorkingSpace(effect: EvaluatedEffect, toWorking: Conversion): EvaluatedEffect {
  const definitions = EffectRegistry.get(effect.effectId)?.params ?? []
  let params: EvaluatedParams | null = null
  for (const { id, type } of definitions) {
    const value = effect.params[id]
    const converted = value === undefined ? undefined : convertValue(type, value, toWorking)
    if (converted === undefined) continue
    params ??= { ...effect.params }
    params[id] = converted
  }
  return params ? { ...effect, params } : effect
}

function convertValue(type: string, value: PropertyValue, toWorking: Conversion): PropertyValue | undefined {
  if (type === 'color' && isColor(value)) return toWorking(value)
  if (type !== 'gradient' || !Array.isArray(value)) return undefined
  return (value as Gradient).map((stop) => (isColor(stop.color) ? { ...stop, color: toWorking(stop.color) } : stop))
}
