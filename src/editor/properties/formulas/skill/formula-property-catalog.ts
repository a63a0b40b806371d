import { enumDescriptorForPath } from '../../../../document/effects/discrete-options.ts'
import { offeredModifierKinds } from '../../../../document/evaluation/modifier-offers.ts'
import { resolvePropertyPath } from '../../../../document/evaluation/resolve-property.ts'
import type { Composition } from '../../../../document/records/document-types.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { ValueKind } from '../../../../document/records/value-kinds.ts'
import { PropertyCatalog } from '../../property-catalog.ts'
import { canFormulaRead, formulaReferenceFor, valueKindAt } from '../property-picks.ts'

const FORMULA_TYPES: Partial<Record<ValueKind, string>> = {
  vec2: 'number[2]',
  vec3: 'number[3]',
  color: 'number[4] (RGBA 0..1)',
}

function storedPaths(record: unknown, path: string): string[] {
  if (typeof record !== 'object' || record === null || Array.isArray(record)) return []
  if ('value' in record && 'keyframes' in record) return [path]
  return Object.entries(record).flatMap(([key, member]) => storedPaths(member, `${path}.${key}`))
}

function readablePaths(layer: Layer): string[] {
  const paths = new Set([
    ...PropertyCatalog(layer, { producesAudio: true }).flatMap(({ items }) => items.map(({ path }) => path)),
    ...storedPaths(layer.transform, 'transform'),
    ...storedPaths(layer.props, 'props'),
    ...layer.effects.flatMap(({ id, params }) => Object.keys(params).map((key) => `effects.${id}.${key}`)),
  ])
  return [...paths].filter((path) => canFormulaRead(layer, path)).sort()
}

function describeProperty(comp: Composition, layer: Layer, path: string) {
  const storedType = valueKindAt(layer, path)
  const descriptor = enumDescriptorForPath(layer, path)
  const menu = descriptor?.kind === 'enum' ? descriptor : undefined
  const discreteType = descriptor && (menu ? 'number (0-based option index)' : 'boolean')
  return {
    path,
    reference: formulaReferenceFor(comp, null, { layerId: layer.id, path }),
    storedType,
    formulaType: discreteType ?? FORMULA_TYPES[storedType] ?? storedType,
    acceptsFormula: offeredModifierKinds(layer, path).includes('formula'),
    keyframes: resolvePropertyPath(layer, path)?.keyframes.length ?? 0,
    options: menu?.values?.map((storedValue, index) => ({ index, label: menu.labels?.[index], storedValue })),
  }
}

/** What formulas can read of each layer, from the top. */
export function buildFormulaPropertyCatalog(comp: Composition) {
  return comp.layers.map((layer, index) => ({
    id: layer.id,
    name: layer.name,
    index: index + 1,
    type: layer.props.type,
    properties: readablePaths(layer).map((path) => describeProperty(comp, layer, path)),
  }))
}
