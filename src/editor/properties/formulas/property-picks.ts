import { createStore } from '../../../base/observable-store.ts'
import { effectDisplayName, getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { canLinkProperty } from '../../../document/evaluation/modifier-offers.ts'
import { resolvePropertyPath } from '../../../document/evaluation/resolve-property.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { isTrackPointPath } from '../../../document/records/property-paths.ts'
import type { PropertySource } from '../../../document/records/property-types.ts'
import { isVectorType, valueTypeOf, type ValueKind } from '../../../document/records/value-kinds.ts'
import { quoteFormulaText } from '../../../formulas/quote-formula-text.ts'
import { formulaInsertRange } from '../../../formulas/reference/insert-building-block.ts'
import { getActiveComp, findLayer } from '../../state/document-lookups.ts'
import type { PropertyRowRef, PropPickTarget } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setParentModifierSourceOnSelection, updateModifierOnSelection } from '../../state/multi-edit/property-edits.ts'
import { findFormula } from './find-formula.ts'

const READABLE_KINDS: readonly ValueKind[] = ['number', 'vec2', 'vec3', 'color', 'string', 'boolean']

interface FormulaCaret {
  modifierId: string
  pos: number
  /** Where the selection begins that the caret ends; without it nothing is selected. */
  start?: number
}

/** Where the formula editor of a modifier puts the caret when it next shows a new or changed text. */
export const pendingFormulaCaret = createStore<{ caret: FormulaCaret | null }>({ caret: null })

/** Lets the user write the formula that a property has just got, as soon as a panel shows it. */
export function editNewFormula({ layerId, path }: PropertyRowRef): void {
  const layer = findLayer(getActiveComp(editorStore.getState().project), layerId)
  const formula = layer && resolvePropertyPath(layer, path)?.modifiers?.findLast(({ type }) => type === 'formula')
  if (formula?.type !== 'formula') return
  const caret = { modifierId: formula.id, start: 0, pos: formula.expression.length }
  pendingFormulaCaret.set({ caret })
  // Where no panel shows it, the user goes on with something else.
  const forget = () => pendingFormulaCaret.get().caret === caret && pendingFormulaCaret.set({ caret: null })
  for (const event of ['pointerdown', 'keydown']) addEventListener(event, forget, { once: true, capture: true })
}

export function valueKindAt(layer: Layer, path: string): ValueKind {
  const property = resolvePropertyPath(layer, path)
  return property ? valueTypeOf(property.keyframes[0]?.value ?? property.value) : 'unsupported'
}

function canReadEffectParam(layer: Layer, path: string): boolean {
  const [root, instanceId, paramId] = path.split('.')
  if (root !== 'effects') return true
  const instance = layer.effects.find(({ id }) => id === instanceId)
  if (!instance || paramId === 'meshData') return false
  const type = getEffectDefinition(instance)?.params.find(({ id }) => id === paramId)?.type
  return type !== 'layer' && type !== 'mask'
}

/** Whether the property is there, and has a value that a formula can work with. */
export function canFormulaRead(layer: Layer, path: string): boolean {
  if (path.includes('.mod.') || isTrackPointPath(path)) return false
  return READABLE_KINDS.includes(valueKindAt(layer, path)) && canReadEffectParam(layer, path)
}

/** Whether a property, or a tracked point, may complete the pick that runs. */
export function canPickProperty(layers: readonly Layer[], pick: PropPickTarget, picked: PropertySource): boolean {
  if (pick.kind !== 'formula') return canLinkProperty(layers, pick, picked)
  const { layerId, path } = picked
  if (layerId === pick.layerId && path === pick.path) return false
  const layer = layers.find(({ id }) => id === layerId)
  return !!layer && canFormulaRead(layer, path)
}

/**
 * How a formula on the owner layer, or of the whole composition without one, names a layer. Where others have its name, it
 * is its id: the place in the stack would be another layer's after the next one is added.
 */
export function formulaLayerReference(comp: Composition, ownerLayerId: string | null, layer: Layer): string {
  if (layer.id === ownerLayerId) return 'thisLayer'
  const isOnlyOne = comp.layers.every(({ id, name }) => id === layer.id || name !== layer.name)
  return `thisComp.layer(${quoteFormulaText(isOnlyOne ? layer.name : layer.id)})`
}

const TRANSFORM_FORMULA_NAMES: ReadonlyMap<string, string> = new Map([
  ['transform.position', 'transform.position'],
  ['transform.scale', 'transform.scale'],
  ['transform.rotation', 'transform.rotation'],
  ['transform.opacity', 'transform.opacity'],
  ['transform.anchor', 'transform.anchorPoint'],
])

function effectReference(effects: readonly EffectInstance[], path: string): string | null {
  const [root, instanceId, paramId, ...rest] = path.split('.')
  const instance = effects.find(({ id }) => id === instanceId)
  if (root !== 'effects' || !instance || !paramId || rest.length) return null
  const name = effectDisplayName(instance)
  const isOnlyOne = effects.every((effect) => effect === instance || effectDisplayName(effect) !== name)
  const params = getEffectDefinition(instance)?.params ?? []
  const paramName = params.find(({ id }) => id === paramId)?.name
  const isOnlyParam = params.filter((param) => param.name === paramName).length === 1
  const param = paramName !== undefined && isOnlyParam ? paramName : paramId
  return `effect(${quoteFormulaText(isOnlyOne ? name : instance.id)})(${quoteFormulaText(param)})`
}

/** The text that reads a property from a formula on the owner layer; empty when its layer isn't there. */
export function formulaReferenceFor(comp: Composition, ownerLayerId: string | null, picked: PropertySource): string {
  const layer = findLayer(comp, picked.layerId)
  if (!layer) return ''
  const isOwn = layer.id === ownerLayerId
  const reader = formulaLayerReference(comp, ownerLayerId, layer)
  const member = TRANSFORM_FORMULA_NAMES.get(picked.path) ?? effectReference(layer.effects, picked.path)
  if (member) return isOwn ? member : `${reader}.${member}`
  return `${reader}.prop(${quoteFormulaText(picked.path)})`
}

/** Puts the text where the caret was when the pick began, and ends the pick. */
export function applyFormulaPick(pick: PropPickTarget, text: string): void {
  const { project, cancelPropPick } = editorStore.getState()
  const modifier = findFormula(project, pick)?.modifier
  if (modifier) {
    const { expression } = modifier
    const { start, end } = formulaInsertRange(expression, pick.insertAt)
    pendingFormulaCaret.set({ caret: { modifierId: modifier.id, pos: start + text.length } })
    updateModifierOnSelection(pick.layerId, pick.path, pick.modifierId, {
      expression: expression.slice(0, start) + text + expression.slice(end),
    })
  }
  cancelPropPick()
}

/** Links the property, or inserts its name into the formula. A property that doesn't fit leaves the pick running. */
export function applyPropertyPick(pick: PropPickTarget, picked: PropertySource): void {
  const { project, cancelPropPick } = editorStore.getState()
  const comp = getActiveComp(project)
  const layer = findLayer(comp, picked.layerId)
  if (!comp || !layer || !canPickProperty(comp.layers, pick, picked)) return
  if (pick.kind !== 'formula') {
    setParentModifierSourceOnSelection(pick.layerId, pick.path, pick.modifierId, picked)
    cancelPropPick()
    return
  }
  const isVector = isVectorType(valueKindAt(layer, picked.path))
  const component = pick.component && isVector ? `.${pick.component}` : ''
  applyFormulaPick(pick, formulaReferenceFor(comp, pick.layerId, picked) + component)
}
