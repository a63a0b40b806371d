import { readTransform } from '../document/layers/transform-values.ts'
import type { Composition } from '../document/records/document-types.ts'
import { parentsOf } from '../document/records/layer-lookup.ts'
import type { Layer, Transform } from '../document/records/layer-types.ts'
import { FormulaError } from './formula-vocabulary.ts'

export type BakedKey = Exclude<keyof Transform, 'opacity' | 'anchor'>
export type BakeDirection = 'toComp' | 'fromComp'

const BAKED_KEYS: ReadonlyMap<string, BakedKey> = new Map([
  ['transform.position', 'position'],
  ['transform.rotation', 'rotation'],
  ['transform.scale', 'scale'],
  ['transform.orientation', 'orientation'],
  ['transform.xRotation', 'xRotation'],
  ['transform.yRotation', 'yRotation'],
])

/** Undefined for properties that stay in their own space. */
export function bakedTransformKey(path: string | null): BakedKey | undefined {
  return path === null ? undefined : BAKED_KEYS.get(path)
}

/** Halves turn backwards. */
export function wrapDegrees180(angle: number): number {
  return angle - 360 * Math.round(angle / 360)
}

export type TurnKey = 'rotation' | 'xRotation' | 'yRotation'

/**
 * The whole turns that the parents have made, to the nearest: what turns on with them shall not jump back after half a
 * turn.
 */
export function turnsOfParents(comp: Composition, layer: Layer, key: TurnKey, t: number): number {
  let sum = 0
  for (const parent of parentsOf(comp, layer)) {
    const turn = parent.transform[key]
    if (turn) sum += readTransform(comp, parent, turn, key, t, true)
  }
  return 360 * Math.round(sum / 360)
}

export function bakeError(layer: Layer, reason: string): FormulaError {
  return new FormulaError(`Cannot bake the parenting of layer "${layer.name}": ${reason}`)
}

export const COLLAPSED_PARENT = 'a parent transform is collapsed or invalid'
export const PARENT_WITHOUT_SCALE = 'a parent is scaled to zero'
