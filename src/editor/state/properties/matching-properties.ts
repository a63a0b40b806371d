import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { isColor, isShapeLike, isShapeWithoutLook } from '../../../document/records/value-predicates.ts'
import type { ColorEditorTarget, PaintSlot } from '../editor-store-types.ts'
import { getPropertyAtPath } from './property-access.ts'
import { modifierParamPath, parseEffectPath, parseModifierPath, retargetEffectPath } from './property-paths.ts'

// What on one layer answers a property, an effect or a paint of another, so that one edit reaches all selected layers.

/** The colour behind each paint slot. */
export const PAINT_SLOT_PATHS: Readonly<Record<PaintSlot, string>> = {
  fill: 'props.shape.fill',
  stroke: 'props.shape.stroke',
  color: 'props.solid.color',
  textFill: 'props.text.fill',
  textStroke: 'props.text.stroke',
}

export const paintSlotOfPath = (path: string): PaintSlot | undefined =>
  (Object.keys(PAINT_SLOT_PATHS) as PaintSlot[]).find((slot) => PAINT_SLOT_PATHS[slot] === path)

/** The effect of the same kind that stands at the same place among its kind. */
export function matchingEffect(from: Layer, effectId: string, to: Layer): EffectInstance | null {
  const effect = from.effects.find(({ id }) => id === effectId)
  if (!effect || from === to) return effect ?? null
  const sameKind = ({ effectId: kind }: EffectInstance) => kind === effect.effectId
  return to.effects.filter(sameKind)[from.effects.filter(sameKind).indexOf(effect)] ?? null
}

/** Pinned groups stay; locked effects and those without a match drop out. */
export function matchingEffectIds(from: Layer, ids: readonly string[], to: Layer): string[] {
  return ids.flatMap((id) => {
    if (id.startsWith('pinned:')) return id
    const match = matchingEffect(from, id, to)
    return match && !match.locked ? match.id : []
  })
}

export function equivalentPaintSlot(slot: PaintSlot, layer: Layer): PaintSlot | null {
  if (isShapeWithoutLook(layer)) return null
  const isStroke = slot === 'stroke' || slot === 'textStroke'
  if (isShapeLike(layer)) return isStroke ? 'stroke' : 'fill'
  if (layer.props.type === 'text') return isStroke ? 'textStroke' : 'textFill'
  return layer.props.type === 'solid' && !isStroke ? 'color' : null
}

/** The path on `to` that answers the path on `from`; null when there is none or it is locked. */
export function mapPropertyPath(from: Layer, path: string, to: Layer): string | null {
  if (path.startsWith('props.video.opticalFlow.') && to.props.type === 'video' && to.props.video.opticalFlow?.locked) {
    return null
  }
  if (from === to) return path
  if (path.startsWith('props.') && isShapeWithoutLook(to)) return null
  const modifier = parseModifierPath(path)
  if (modifier) return mapModifierPath(from, modifier, to)
  const effect = parseEffectPath(path)
  if (effect) {
    const match = matchingEffect(from, effect.fxId, to)
    return match && !match.locked ? retargetEffectPath(path, match.id) : null
  }
  return getPropertyAtPath(to, path) ? path : (strokeEquivalent(path, to) ?? sameFieldOfType(path, to))
}

function mapModifierPath(from: Layer, path: NonNullable<ReturnType<typeof parseModifierPath>>, to: Layer) {
  const { basePath, modifierId, param } = path
  const type = getPropertyAtPath(from, basePath)?.modifiers?.find(({ id }) => id === modifierId)?.type
  const mappedBase = type ? mapPropertyPath(from, basePath, to) : null
  const match =
    mappedBase !== null && getPropertyAtPath(to, mappedBase)?.modifiers?.find((modifier) => modifier.type === type)
  return match ? modifierParamPath(mappedBase, match.id, param) : null
}

const STROKE_EQUIVALENTS = new Map([
  ['props.shape.stroke', 'props.text.stroke'],
  ['props.shape.strokeWidth', 'props.text.strokeWidth'],
  ['props.text.stroke', 'props.shape.stroke'],
  ['props.text.strokeWidth', 'props.shape.strokeWidth'],
])

function strokeEquivalent(path: string, to: Layer): string | null {
  const equivalent = STROKE_EQUIVALENTS.get(path)
  if (!equivalent) return null
  if (equivalent.startsWith('props.text.')) return to.props.type === 'text' ? equivalent : null
  return isShapeLike(to) && getPropertyAtPath(to, equivalent) ? equivalent : null
}

function sameFieldOfType(path: string, to: Layer): string | null {
  const field = /^props\.[^.]+\.(.+)$/.exec(path)?.[1]
  const candidate = field && `props.${to.props.type}.${field}`
  return candidate && getPropertyAtPath(to, candidate) ? candidate : null
}

/** The open paint editor's target on another layer; null when that has none. */
export function mapColorEditorTarget(target: ColorEditorTarget, from: Layer, to: Layer): ColorEditorTarget | null {
  if ('brush' in target) return target
  if ('prop' in target) {
    // The stroke of a text is a style of its characters and has no property that could be found.
    if (from.props.type === to.props.type) return { ...target, layerId: to.id }
    const path = mapPropertyPath(from, PAINT_SLOT_PATHS[target.prop], to)
    const slots = Object.keys(PAINT_SLOT_PATHS) as PaintSlot[]
    const prop = slots.find((slot) => PAINT_SLOT_PATHS[slot] === path)
    return prop ? { ...target, layerId: to.id, prop } : null
  }
  const effectPath = mapPropertyPath(from, target.effectPath, to)
  const value = effectPath !== null && getPropertyAtPath(to, effectPath)?.value
  if (value === false || value === undefined) return null
  if (target.stopIndex !== undefined) {
    const stop = Array.isArray(value) ? value[target.stopIndex] : undefined
    if (!isColor(stop?.color)) return null
  }
  const fxId = parseEffectPath(effectPath as string)?.fxId
  return {
    ...target,
    layerId: to.id,
    effectPath: effectPath as string,
    ...(target.paintFx !== undefined && fxId !== undefined && { paintFx: fxId }),
  }
}
