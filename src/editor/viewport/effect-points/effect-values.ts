import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import type { LayerEffect } from '../drawing/selected-effects.ts'

/** What a parameter is with its modifiers; undefined when the effect lacks it. */
export function evaluatedParam(
  comp: Composition,
  { compositions, assets }: Project,
  { layer, effect }: LayerEffect,
  paramId: string,
  time: number,
): PropertyValue | undefined {
  const property = Object.hasOwn(effect.params, paramId) ? effect.params[paramId] : undefined
  const targetPath = `effects.${effect.id}.${paramId}`
  return property && evaluateProperty(property, time, { comp, compositions, assets, targetLayer: layer, targetPath })
}

export function hasModifiers({ effect }: LayerEffect, paramId: string): boolean {
  return Boolean(effect.params[paramId]?.modifiers?.length)
}
