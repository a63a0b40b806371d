import {
  clampPseudoValue,
  PSEUDO_EFFECT_DEFINITION,
  PSEUDO_EFFECT_ID,
  pseudoCompanionParams,
  pseudoControlInitialState,
  pseudoControlParamsState,
  pseudoControlValueType,
} from '../../../document/effects/pseudo-effects.ts'
import { syncPseudoVector3DParams } from '../../../document/layers/pseudo-points-3d.ts'
import type { EffectInstance, PseudoControl } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { findLayer } from '../document-lookups.ts'
import { changeNames } from '../layer-change.ts'
import { clampName } from '../names.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'

interface PseudoParamActions {
  /** Replaces the controls of a pseudo effect; values stay where the kind of the control does. */
  setPseudoParams: (layerId: string, effectId: string, controls: readonly PseudoControl[], name?: string) => void
}

function mapValues(property: AnimatedProperty, change: (value: PropertyValue) => PropertyValue): AnimatedProperty {
  const keyframes = property.keyframes.map((key) => ({ ...key, value: change(key.value) }))
  return { ...property, value: change(property.value), keyframes }
}

function holdsOnly(property: AnimatedProperty, values: readonly number[]): boolean {
  return [property.value, ...property.keyframes.map(({ value }) => value)].every(
    (value) => typeof value === 'number' && values.includes(value),
  )
}

/** The parameters of one control, with the earlier values that still fit. */
function controlParams(control: PseudoControl, effect: EffectInstance): Record<string, AnimatedProperty> {
  const previous = effect.pseudoParams?.find(({ id }) => id === control.id)
  const old = (id: string) => (Object.hasOwn(effect.params, id) ? effect.params[id] : undefined)
  const params = pseudoControlParamsState(control)
  const value = old(control.id)
  const isSameType = previous && pseudoControlValueType(previous.type) === pseudoControlValueType(control.type)
  params[control.id] =
    value && isSameType
      ? mapValues(value, (present) => clampPseudoValue(control, present))
      : pseudoControlInitialState(control)
  if (previous?.type !== 'color' || control.type !== 'color') return params
  for (const { id, optionValues } of pseudoCompanionParams(control)) {
    const companion = old(id)
    if (companion && (!optionValues || holdsOnly(companion, optionValues))) params[id] = companion
  }
  return params
}

function setPseudoParams(layerId: string, effectId: string, controls: readonly PseudoControl[], name?: string) {
  changeNames((comp) => {
    const layer = findLayer(comp, layerId)
    const effect = layer?.effects.find(({ id }) => id === effectId)
    if (!layer || !effect || effect.effectId !== PSEUDO_EFFECT_ID || effect.locked) return
    const before = plainRecord(effect)
    // Copied, because matching the points with the layer's depth changes them in place.
    effect.params = copyRecord(Object.assign({}, ...controls.map((control) => controlParams(control, before))))
    effect.pseudoParams = copyRecord([...controls])
    syncPseudoVector3DParams(layer)
    if (name === undefined) return
    const clamped = clampName(name)
    if (clamped && clamped !== PSEUDO_EFFECT_DEFINITION.name) effect.name = clamped
    else delete effect.name
  })
}

export const pseudoParamActions: PseudoParamActions = { setPseudoParams }
