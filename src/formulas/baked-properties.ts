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

/**
 * What the parents have turned in all, and whether they mirror what turns in them. Angles that are sought near it don't
 * jump back after half a turn.
 */
export function turnsOfParents(comp: Composition, layer: Layer, t: number) {
  let turn = 0
  let isMirrored = false
  for (const parent of parentsOf(comp, layer)) {
    const { scale, rotation } = parent.transform
    const { x, y } = readTransform(comp, parent, scale, 'scale', t, true)
    if (x * y < 0) {
      isMirrored = !isMirrored
      turn = -turn
    }
    if (x < 0) turn -= 180
    turn += readTransform(comp, parent, rotation, 'rotation', t, true)
  }
  return { turn, isMirrored }
}

export function bakeError(layer: Layer, reason: string): FormulaError {
  return new FormulaError(`Cannot bake the parenting of layer "${layer.name}": ${reason}`)
}

export const COLLAPSED_PARENT = 'a parent transform is collapsed or invalid'
export const PARENT_WITHOUT_SCALE = 'a parent is scaled to zero'
