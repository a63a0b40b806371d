import { isMediaSizedLayer } from '../paths/path-guides.ts'
import type { Composition } from '../records/document-types.ts'
import type { EvaluatedParams } from '../records/evaluated-types.ts'
import type { EffectInstance, Layer } from '../records/layer-types.ts'
import { isShapeLike } from '../records/value-predicates.ts'

// Effects that take any number of other layers keep one parameter for each: the base name, then base_1, base_2 …

export type LayerSlotBase = 'instanceLayer' | 'collisionLayer'
export const INSTANCE_LAYER_PARAM: LayerSlotBase = 'instanceLayer'
export const COLLISION_LAYER_PARAM: LayerSlotBase = 'collisionLayer'

/** 0 for the base itself; null for other parameters. */
function slotNumber(paramId: string, base: LayerSlotBase): number | null {
  if (paramId === base) return 0
  const digits = paramId.startsWith(`${base}_`) ? paramId.slice(base.length + 1) : ''
  return /^[1-9]\d*$/.test(digits) ? Number(digits) : null
}

function slotKey(base: LayerSlotBase, index: number): string {
  return index === 0 ? base : `${base}_${index}`
}

export function isLayerSlotKey(paramId: string, base = INSTANCE_LAYER_PARAM): boolean {
  return slotNumber(paramId, base) !== null
}

function slotKeys(params: object, base: LayerSlotBase): string[] {
  return Object.keys(params)
    .filter((id) => isLayerSlotKey(id, base))
    .toSorted((a, b) => slotNumber(a, base)! - slotNumber(b, base)!)
}

/** The layer ids in the effect's slots, empty for a free one. There is always at least one slot. */
export function layerSlotValues({ params }: EffectInstance, base = INSTANCE_LAYER_PARAM): string[] {
  const values = slotKeys(params, base).map((id) => params[id]!.value)
  return values.length > 0 ? values.map((value) => (typeof value === 'string' ? value : '')) : ['']
}

/** The layers chosen, each once. */
export function layerSlotIds(params: EvaluatedParams, base = INSTANCE_LAYER_PARAM): string[] {
  const ids = slotKeys(params, base).map((id) => params[id])
  return [...new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''))]
}

export function usesInstanceLayers(effectId: string, base: LayerSlotBase): boolean {
  return effectId === 'particle-emitter' || (effectId === 'sand' && base === INSTANCE_LAYER_PARAM)
}

/** The layers that one slot of an effect can take. */
export function eligibleSlotLayers(
  comp: Composition,
  layer: Layer,
  effect: EffectInstance,
  slotIndex: number,
  base = INSTANCE_LAYER_PARAM,
): Layer[] {
  const taken = new Set(layerSlotValues(effect, base).filter((_id, index) => index !== slotIndex))
  return comp.layers.filter((other) => other.id !== layer.id && !taken.has(other.id) && canFillSlot(other, base))
}

/** Whether such slots take this kind of layer. */
export function canFillSlot(layer: Layer, base: LayerSlotBase): boolean {
  if (base === INSTANCE_LAYER_PARAM) return layer.props.type !== 'audio'
  return !layer.adjustment && (isShapeLike(layer) || isMediaSizedLayer(layer))
}

/** Replaces all slots. Changes the instance in place, which must be a working copy. */
export function setLayerSlots(effect: EffectInstance, ids: readonly string[], base = INSTANCE_LAYER_PARAM): void {
  for (const id of slotKeys(effect.params, base)) delete effect.params[id]
  const filled = ids.length > 0 ? ids : ['']
  for (const [index, id] of filled.entries()) effect.params[slotKey(base, index)] = { value: id, keyframes: [] }
}
