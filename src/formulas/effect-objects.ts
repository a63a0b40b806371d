import { effectDisplayName } from '../document/effects/effect-definitions.ts'
import type { EffectInstance, Layer } from '../document/records/layer-types.ts'
import { findEffectByKey, findParameterId } from './find-by-key.ts'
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

const keyOf = (wanted: FormulaValue) => (typeof wanted === 'number' ? wanted : toFormulaText(wanted))

function findEffect(layer: Layer, wanted: FormulaValue): EffectInstance {
  const found = findEffectByKey(layer, keyOf(wanted))
  if (!found) throw new FormulaError(`Effect "${toFormulaText(wanted)}" was not found on layer "${layer.name}"`)
  return found
}

function findParamId(effect: EffectInstance, wanted: FormulaValue): string {
  const found = findParameterId(effect, keyOf(wanted))
  if (found !== undefined) return found
  throw new FormulaError(`"${toFormulaText(wanted)}" is not a parameter of "${effectDisplayName(effect)}"`)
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
