import { effectDisplayName, getEffectDefinition } from '../document/effects/effect-definitions.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../document/records/layer-types.ts'

/** What finds something in a formula: a name, a number from 1 or an id. */
export type FormulaKey = string | number

/** Where the first layer of each name, and each id, stood when its list was last searched. Only a hint: every hit is checked. */
const namedLayers = new WeakMap<readonly Layer[], Map<string, number>>()

function layerNamed(layers: readonly Layer[], name: string): Layer | undefined {
  let known = namedLayers.get(layers)
  if (!known) {
    known = new Map(layers.map(({ id }, index) => [id, index]))
    for (let index = layers.length - 1; index >= 0; index--) known.set(layers[index]!.name, index)
    namedLayers.set(layers, known)
  }
  const hinted = layers[known.get(name) ?? -1]
  if (hinted?.name === name || hinted?.id === name) return hinted
  // Names of files from a Mac hold accents as letters of their own, which nobody can see or type.
  const typed = name.normalize()
  return (
    layers.find((layer) => layer.name === name) ??
    layers.find((layer) => layer.name.normalize() === typed) ??
    layers.find(({ id }) => id === name)
  )
}

/** Layer controls of effects hold ids. */
export function findLayerByKey({ layers }: Composition, key: FormulaKey): Layer | undefined {
  return typeof key === 'number' ? layers[Math.trunc(key) - 1] : layerNamed(layers, key)
}

export function findEffectByKey({ effects }: Layer, key: FormulaKey): EffectInstance | undefined {
  if (typeof key === 'number') return effects[Math.trunc(key) - 1]
  const lowerCaseName = key.toLowerCase()
  return (
    effects.find((effect) => effectDisplayName(effect) === key) ??
    effects.find((effect) => effectDisplayName(effect).toLowerCase() === lowerCaseName) ??
    effects.find(({ id }) => id === key)
  )
}

/** Parameters are also found by their ids. */
export function findParameterId(effect: EffectInstance, key: FormulaKey): string | undefined {
  const params = getEffectDefinition(effect)?.params ?? []
  if (typeof key === 'number') return params[Math.trunc(key) - 1]?.id
  const lowerCaseName = key.toLowerCase()
  const isMeant = (label: string) => label.toLowerCase() === lowerCaseName
  const found =
    params.find(({ name }) => name === key) ??
    params.find(({ name, aliases }) => isMeant(name) || aliases?.some(isMeant))
  return found?.id ?? (Object.hasOwn(effect.params, key) ? key : undefined)
}
