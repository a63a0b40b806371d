import { effectDisplayName, getEffectDefinition } from '../document/effects/effect-definitions.ts'
import type { EffectInstance, Layer } from '../document/records/layer-types.ts'
import type { FormulaSite } from './formula-site.ts'
import {
  type FormulaFunction,
  type FormulaValue,
  type HostObject,
  makeHostFunction,
  makeHostObject,
  toFormulaText,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'
import { propertyObjectAt } from './property-objects.ts'

function findEffect(layer: Layer, wanted: FormulaValue): EffectInstance {
  const { effects } = layer
  const name = toFormulaText(wanted)
  const lowerCaseName = name.toLowerCase()
  const found =
    typeof wanted === 'number'
      ? effects[Math.trunc(wanted) - 1]
      : (effects.find((effect) => effectDisplayName(effect) === name) ??
        effects.find((effect) => effectDisplayName(effect).toLowerCase() === lowerCaseName))
  if (!found) throw new FormulaError(`Effect "${name}" was not found on layer "${layer.name}"`)
  return found
}

function findParamId(effect: EffectInstance, wanted: FormulaValue): string {
  const params = getEffectDefinition(effect)?.params ?? []
  const name = toFormulaText(wanted)
  const lowerCaseName = name.toLowerCase()
  const isMeant = (label: string) => label.toLowerCase() === lowerCaseName
  const found =
    typeof wanted === 'number'
      ? params[Math.trunc(wanted) - 1]
      : (params.find((param) => param.name === name) ??
        params.find((param) => isMeant(param.name) || param.aliases?.some(isMeant)))
  if (found) return found.id
  if (typeof wanted === 'string' && Object.hasOwn(effect.params, wanted)) return wanted
  throw new FormulaError(`"${name}" is not a parameter of "${effectDisplayName(effect)}"`)
}

function effectObject(site: FormulaSite, layer: Layer, effect: EffectInstance): HostObject {
  const param = ([wanted]: readonly FormulaValue[]) =>
    propertyObjectAt(site, layer, `effects.${effect.id}.${findParamId(effect, unwrapHostValue(wanted))}`)
  const get = (name: string): FormulaValue => {
    switch (name) {
      case 'param':
        return makeHostFunction(param)
      case 'name':
        return effectDisplayName(effect)
      case 'active':
      case 'enabled':
        return effect.enabled
      default:
        throw new FormulaError(`"${name}" is not available on an effect`)
    }
  }
  return makeHostObject(get, { call: param })
}

/** `effect` of a layer: by number from 1, or by name. */
export function effectFunction(site: FormulaSite, layer: Layer): FormulaFunction {
  return makeHostFunction(([wanted]) => effectObject(site, layer, findEffect(layer, unwrapHostValue(wanted))))
}
