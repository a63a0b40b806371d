import { isSameValue } from '../../../base/same-value.ts'
import { keyIndexAt } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { parentsOf } from '../../../document/records/layer-lookup.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { animatedProperties } from './static-content.ts'

/** Whether a layer or one of its parents leaves a held value for another one between two times, in either order. */
export function jumpsBetween(comp: Composition, layer: Layer, a: number, b: number): boolean {
  const { transform, props, effects } = layer
  return (
    [transform, props, effects].some((record) => hasJump(record, transform, a, b)) ||
    parentsOf(comp, layer).some((parent) => hasJump(parent.transform, parent.transform, a, b))
  )
}

/** A layer that only flickers is one view all the time. */
function hasJump(record: object, { opacity }: Layer['transform'], a: number, b: number): boolean {
  return animatedProperties(record).some((property) => property !== opacity && doesJump(property, a, b))
}

function doesJump({ keyframes, holdOnly }: AnimatedProperty, a: number, b: number): boolean {
  const [first, last] = [keyIndexAt(keyframes, Math.min(a, b)), keyIndexAt(keyframes, Math.max(a, b))]
  return keyframes.slice(first + 1, last + 1).some((key, index) => {
    const before = keyframes[first + index]
    return before && (holdOnly || before.easing === 'hold') && !isSameValue(before.value, key.value)
  })
}
