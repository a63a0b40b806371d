import { isRecord } from '../../../base/is-record.ts'
import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { valueTypeOf } from '../../../document/records/value-kinds.ts'
import { completeProperties } from '../project-file/complete-records.ts'
import { animated, having, isPseudoControl, isText, listOf, optional, VALUE_CHECKS } from '../record-checks.ts'

// Preset files come from anywhere. What passes these checks can be evaluated and shown.

const isEffect = having({
  id: isText,
  effectId: isText,
  name: optional(isText),
  pseudoParams: optional(listOf(isPseudoControl)),
  params: isRecord,
})

/**
 * Gives an effect what presets of other versions lack, as in projects, and answers whether the rest is sound. Effects that
 * this version doesn't know pass: applying leaves them out.
 */
export function completePresetEffect(value: unknown): value is EffectInstance {
  if (!isEffect(value)) return false
  const effect = value as EffectInstance
  try {
    completeProperties(effect.params)
  } catch {
    return false
  }
  const kinds = new Map(getEffectDefinition(effect)?.params.map((param) => [param.id, valueTypeOf(param.default)]))
  return Object.entries(effect.params).every(([id, property]) =>
    animated(VALUE_CHECKS[kinds.get(id) ?? 'unsupported'])(property),
  )
}
