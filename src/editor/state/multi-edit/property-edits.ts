import { clampValueToRange, propertyRange } from '../../../document/effects/property-ranges.ts'
import { interpolateKeyframesForPath } from '../../../document/evaluation/keyframe-interpolation.ts'
import { canLinkProperty } from '../../../document/evaluation/modifier-offers.ts'
import { isVector } from '../../../document/geometry/vectors.ts'
import { layerPropertyAt } from '../../../document/records/layer-properties.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AxisName, Modifier, ModifierKind, PropertySource } from '../../../document/records/property-types.ts'
import { isColor, isVec3 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { keyframeDetailActions } from '../actions/keyframe-details.ts'
import { keyframeActions } from '../actions/keyframes.ts'
import { modifierActions, type ModifierPatch } from '../actions/modifiers.ts'
import { propertyValueActions, type PropertyEditOptions, type PropertyWrite } from '../actions/property-values.ts'
import { textStyleActions } from '../actions/text-styles.ts'
import { findActiveLayer, getActiveComp } from '../document-lookups.ts'
import { formulaForLayer } from '../layers/formula-names.ts'
import { defaultPropertyValue } from '../properties/default-values.ts'
import { growLinkedAxes } from '../properties/linked-axes.ts'
import { mapPropertyPath } from '../properties/matching-properties.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { followDrag, withEditedAxis, withEditedColor, withEditedStops } from '../properties/value-edits.ts'
import { matchDimension } from '../properties/vector-dimensions.ts'
import { SCALE_PATH } from '../scale-links.ts'
import { getState } from '../store-state.ts'
import { projectBeforeBatch, runInUndoBatch } from '../undo-history.ts'
import { editTargets, forEachMappedTarget, multiEditTargets } from './multi-edit-targets.ts'

const { setPropertyValue, setPropertyValues } = propertyValueActions

/** The stroke of a text is a style of its characters. */
function setTextStroke(textId: string, path: string, value: PropertyValue): (() => void) | null {
  const set = (patch: Parameters<typeof textStyleActions.setTextRangeStyle>[1]) => () =>
    textStyleActions.setTextRangeStyle(textId, patch)
  if (path === 'props.shape.strokeWidth' && typeof value === 'number') {
    return set({ strokeWidth: value > 0 ? value : null })
  }
  return path === 'props.shape.stroke' && isColor(value) ? set({ strokeColor: value }) : null
}

function keyedValue(layer: Layer, path: string, time: number): PropertyValue | undefined {
  const property = getPropertyAtPath(layer, path)
  return property ? interpolateKeyframesForPath(property, time, path) : undefined
}

/** What a value becomes while that of another selected layer is dragged from `from` to `to`. */
function followEdited(path: string, own: PropertyValue, from: PropertyValue, to: PropertyValue, axis?: AxisName) {
  const isLinked = path === SCALE_PATH && !axis && isVector(own) && isVector(from) && isVector(to)
  return (isLinked ? growLinkedAxes(own, from, to) : null) ?? followDrag(own, from, to, axis)
}

/** What a value becomes when that of another selected layer is set to `to`: only what was edited of it changes. */
function withEdit(own: PropertyValue, from: PropertyValue, to: PropertyValue, axis?: AxisName): PropertyValue {
  if (Array.isArray(own) && Array.isArray(from) && Array.isArray(to)) return withEditedStops(own, from, to)
  if (isColor(own) && isColor(from) && isColor(to)) return withEditedColor(own, from, to)
  return withEditedAxis(own, to, axis)
}

/** Clips that were levelled by hand keep their balance while all are made quieter. */
const isDraggedFromOwnValue = (path: string) =>
  path.startsWith('transform.') || layerPropertyAt(path)?.group === 'sound'

/**
 * While places, turns and levels are dragged, the other layers change by as much as the edited one; else they get its
 * value. With an axis, their other axes stay.
 */
export function setPropertyOnSelection(
  layerId: string,
  path: string,
  value: PropertyValue,
  time: number,
  options: PropertyEditOptions = {},
): void {
  const { interactive, axis } = options
  const isRelative = interactive === true && isDraggedFromOwnValue(path)
  if (multiEditTargets(layerId).length === 1) return setPropertyValue(layerId, path, value, time, options)
  const writes: PropertyWrite[] = []
  // From where the drag began: what has met the end of its range on the way has lost its distance to the others.
  const start = isRelative ? projectBeforeBatch() : null
  const atStart = (layer: Layer) => (start && findActiveLayer(start, layer.id)) ?? layer
  runInUndoBatch(() => {
    editTargets(layerId, (target, edited) => {
      const before = keyedValue(atStart(edited), path, time)
      if (before === undefined) return null
      if (target === edited) return () => writes.push({ id: layerId, path, value })
      const textStroke = target.props.type === 'text' ? setTextStroke(target.id, path, value) : null
      if (textStroke) return textStroke
      const mapped = mapPropertyPath(edited, path, target)
      const own = mapped === null ? undefined : keyedValue(atStart(target), mapped, time)
      if (mapped === null || own === undefined) return null
      // A flat layer has no depth to change, and one in space keeps its own while flat layers are edited.
      if (axis === 'z' && isVector(own) && !isVec3(own)) return null
      const [from, to] = [matchDimension(before, own), matchDimension(value, own)]
      const next = (isRelative ? followEdited(path, own, from, to, axis) : null) ?? withEdit(own, from, to, axis)
      const limited = isRelative ? clampValueToRange(next, propertyRange(target, mapped, time)) : next
      return () => writes.push({ id: target.id, path: mapped, value: limited })
    })
    setPropertyValues(writes, time, options)
  })
}

/** Each layer gets its own first value: those of places, sizes and turns go by what it is and shows. */
export function resetPropertyOnSelection(layerId: string, path: string, time: number): void {
  const comp = getActiveComp(getState().project)
  forEachMappedTarget(layerId, path, (targetId, mapped, target) => {
    const value = comp && defaultPropertyValue(comp, target, mapped, time)
    if (value !== null) setPropertyValue(targetId, mapped, value, time)
  })
}

/** For parameters that name a layer; none of them gets its own. */
export function setLayerRefOnSelection(layerId: string, path: string, value: string | null, time: number): void {
  forEachMappedTarget(layerId, path, (targetId, mapped) => {
    if (targetId !== value) setPropertyValue(targetId, mapped, value ?? '', time)
  })
}

/** All layers end up animated, or none. */
export function toggleStopwatchOnSelection(layerId: string, path: string, time: number): void {
  const isKeyed = (layer: Layer, at: string) => (getPropertyAtPath(layer, at)?.keyframes.length ?? 0) > 0
  editTargets(layerId, (target, edited) => {
    const mapped = mapPropertyPath(edited, path, target)
    if (mapped === null || isKeyed(target, mapped) !== isKeyed(edited, path)) return null
    return () => keyframeActions.toggleStopwatch(target.id, mapped, time)
  })
}

export function addModifierOnSelection(layerId: string, path: string, kind: ModifierKind): void {
  forEachMappedTarget(layerId, path, (targetId, mapped) => modifierActions.addModifier(targetId, mapped, kind))
}

export function pasteModifierOnSelection(layerId: string, path: string): void {
  forEachMappedTarget(layerId, path, (targetId, mapped) => modifierActions.pasteModifier(targetId, mapped))
}

/** Calls `edit` with the modifier on the edited layer, and with the first of its kind on each other one. */
export function editMatchingModifiers(
  layerId: string,
  path: string,
  modifierId: string,
  edit: (target: Layer, mappedPath: string, modifier: Modifier, edited: Layer) => void,
) {
  editTargets(layerId, (target, edited) => {
    const modifier = getPropertyAtPath(edited, path)?.modifiers?.find(({ id }) => id === modifierId)
    const mapped = modifier ? mapPropertyPath(edited, path, target) : null
    const candidates = mapped === null ? undefined : getPropertyAtPath(target, mapped)?.modifiers
    const match = target === edited ? modifier : candidates?.find(({ type }) => type === modifier?.type)
    return match && mapped !== null ? () => edit(target, mapped, match, edited) : null
  })
}

export function removeModifierOnSelection(layerId: string, path: string, modifierId: string): void {
  editMatchingModifiers(layerId, path, modifierId, (target, mapped, { id }) =>
    keyframeDetailActions.removeModifier(target.id, mapped, id),
  )
}

export function updateModifierOnSelection(
  layerId: string,
  path: string,
  modifierId: string,
  patch: ModifierPatch,
): void {
  const { project } = getState()
  editMatchingModifiers(layerId, path, modifierId, (target, mapped, { id }, edited) => {
    const isFormula = target !== edited && 'expression' in patch && patch.expression !== undefined
    const fitted = isFormula ? { ...patch, expression: formulaForLayer(patch.expression!, project, target) } : patch
    modifierActions.updateModifier(target.id, mapped, id, fitted)
  })
}

/** A link to another property of the same layer becomes one within each layer. */
function sourceFor(target: Layer, edited: Layer, source: PropertySource): PropertySource | null {
  if (target === edited || source.layerId !== edited.id) return source
  const path = mapPropertyPath(edited, source.path, target)
  return path === null ? null : { layerId: target.id, path }
}

/** Links that would close a circle are left out. */
export function setParentModifierSourceOnSelection(
  layerId: string,
  path: string,
  modifierId: string,
  source: PropertySource,
): void {
  const edited = findActiveLayer(getState().project, layerId)
  const modifier = edited && getPropertyAtPath(edited, path)?.modifiers?.find(({ id }) => id === modifierId)
  if (modifier?.type !== 'parent') return
  editMatchingModifiers(layerId, path, modifierId, (target, mapped, { id }, from) => {
    const own = sourceFor(target, from, source)
    const layers = getActiveComp(getState().project)?.layers ?? []
    if (!own || !canLinkProperty(layers, { layerId: target.id, path: mapped }, own)) return
    modifierActions.updateModifier(target.id, mapped, id, { source: own })
  })
}
