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

export function bakeError(layer: Layer, reason: string): FormulaError {
  return new FormulaError(`Cannot bake the parenting of layer "${layer.name}": ${reason}`)
}

export const COLLAPSED_PARENT = 'a parent transform is collapsed or invalid'
export const PARENT_WITHOUT_SCALE = 'a parent is scaled to zero'
