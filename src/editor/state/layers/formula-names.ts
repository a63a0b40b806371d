import { effectDisplayName, getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { findEffectByKey, findLayerByKey, findParameterId, type FormulaKey } from '../../../formulas/find-by-key.ts'
import { type FormulaReference, mapFormulaReferences } from '../../../formulas/formula-references.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { matchingEffect } from '../properties/matching-properties.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { parseEffectPath } from '../properties/property-paths.ts'
import { plainRecord } from '../working-copy.ts'
import { mapIdsBy, mapIdsInPath } from './layer-references.ts'

// Formulas find layers, effects and controls by their names, and follow them when those change.

/** A composition as formulas see it, with the layer that they stand on. */
interface Site {
  comp: Composition
  layer: Layer
}

type NewIds = ReadonlyMap<string, string>
const NO_NEW_IDS: NewIds = new Map()

/**
 * The key of a reference that finds at one site what the reference finds at another. What has its name in common with
 * others is found by its id: its number would change with the next layer or effect.
 */
function translated(reference: FormulaReference, from: Site, to: Site, newIds: NewIds): FormulaKey {
  const { key } = reference
  const withId = <Item extends { id: string }>(items: readonly Item[], id: string | undefined) =>
    items.find((item) => item.id === (newIds.get(id!) ?? id))
  const layerKey = reference.kind === 'layer' ? key : reference.layer
  const oldLayer = layerKey === null ? from.layer : findLayerByKey(from.comp, layerKey)
  const layer = layerKey === null ? to.layer : withId(to.comp.layers, oldLayer?.id)
  if (!oldLayer || !layer) return key
  if (reference.kind === 'layer') {
    if (findLayerByKey(to.comp, key) === layer) return key
    return findLayerByKey(to.comp, layer.name) === layer ? layer.name : layer.id
  }
  if (reference.kind === 'path') return mapIdsInPath(reference.key, mapIdsBy(newIds)) ?? key

  const oldEffect = findEffectByKey(oldLayer, reference.kind === 'effect' ? key : reference.effect)
  const effect = withId(layer.effects, oldEffect?.id)
  if (!oldEffect || !effect) return key
  if (reference.kind === 'effect') {
    if (findEffectByKey(layer, key) === effect) return key
    const name = effectDisplayName(effect)
    return findEffectByKey(layer, name) === effect ? name : effect.id
  }
  const id = findParameterId(oldEffect, key)
  const parameter = getEffectDefinition(effect)?.params.find((each) => each.id === id)
  if (!parameter || findParameterId(effect, key) === id) return key
  return findParameterId(effect, parameter.name) === id ? parameter.name : parameter.id
}

/** `layer` may be a working copy; `from` and `to` hold finished records. */
function translateFormulas(layer: Layer, from: Site, to: Site, newIds: NewIds, isMeant = (_path: string) => true) {
  for (const { path, property } of animatedPropertiesOf(to.layer)) {
    for (const [index, modifier] of (property.modifiers ?? []).entries()) {
      if (modifier.type !== 'formula' || !isMeant(path)) continue
      const expression = mapFormulaReferences(modifier.expression, (each) => translated(each, from, to, newIds))
      if (expression === modifier.expression) continue
      Object.assign(getPropertyAtPath(layer, path)!.modifiers![index]!, { expression })
    }
  }
}

/** To be called after names in a working copy have changed. `before` is the composition with the old names. */
export function keepFormulaNames(before: Composition, comp: Composition): void {
  const after = plainRecord(comp)
  for (const [index, layer] of after.layers.entries()) {
    const old = before.layers.find(({ id }) => id === layer.id)
    if (old) translateFormulas(comp.layers[index]!, { comp: before, layer: old }, { comp: after, layer }, NO_NEW_IDS)
  }
}

/** Lets copies of layers, which stand in `comp` already, follow each other where their sources did. */
export function nameCopiesInFormulas(
  copies: readonly Layer[],
  sources: readonly Layer[],
  source: Composition,
  comp: Composition,
  newIds: NewIds,
): void {
  for (const [index, layer] of copies.entries()) {
    translateFormulas(layer, { comp: source, layer: sources[index]! }, { comp, layer }, newIds)
  }
}

/**
 * Lets copied effects, which stand on `layer` already, follow each other where their sources did. `source` is the layer
 * of these, or at least their list.
 */
export function nameEffectCopiesInFormulas(
  layer: Layer,
  comp: Composition,
  source: { readonly effects: readonly EffectInstance[] },
  newIds: NewIds,
  copyIds: ReadonlySet<string> = new Set(newIds.values()),
): void {
  const to = { comp, layer: plainRecord(layer) }
  const from = { comp, layer: { ...to.layer, effects: [...source.effects] } }
  translateFormulas(layer, from, to, newIds, (path) => copyIds.has(parseEffectPath(path)?.fxId ?? ''))
}

/** A formula that comes from another layer: effects of that one's own, which it names by id, become those that answer them. */
export function formulaForLayer(expression: string, { compositions }: Project, layer: Layer): string {
  return mapFormulaReferences(expression, (reference) => {
    const { kind, key } = reference
    if (kind !== 'effect' || reference.layer !== null || findEffectByKey(layer, key)) return key
    const layers = compositions.flatMap((comp) => comp.layers)
    const source = layers.find(({ effects }) => effects.some(({ id }) => id === key))
    return (source && matchingEffect(source, String(key), layer)?.id) ?? key
  })
}
