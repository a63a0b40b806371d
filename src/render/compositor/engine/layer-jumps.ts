import { leavesHold } from '../../../document/evaluation/keyframe-interpolation.ts'
import { isPosed, loopJumps } from '../../../document/evaluation/modifiers/loop.ts'
import { timeRemapPropertyOf } from '../../../document/evaluation/time-remap.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { parentsOf } from '../../../document/records/layer-lookup.ts'
import type { Layer, Transform } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { enabledModifiers } from '../../../document/records/value-predicates.ts'
import { animatedProperties } from './static-content.ts'

/**
 * Whether a layer or one of its parents leaves a held value for another one between two times, in either order. What a
 * film or composition shows stands still meanwhile, however it is retimed.
 */
export function jumpsBetween(comp: Composition, layer: Layer, a: number, b: number): boolean {
  const { transform, props, effects } = layer
  const retiming = timeRemapPropertyOf(layer)
  const own = [transform, props, effects].flatMap(animatedProperties)
  return (
    own.some((property) => property !== retiming && doesJump(property, transform, a, b)) ||
    parentsOf(comp, layer).some((parent) =>
      animatedProperties(parent.transform).some((property) => doesJump(property, parent.transform, a, b)),
    )
  )
}

/** The same for a precomp layer whose layers are drawn one by one, as they are at each moment. */
export function groupJumpsBetween(comp: Composition, layer: Layer, a: number, b: number): boolean {
  const retiming = timeRemapPropertyOf(layer)
  return jumpsBetween(comp, layer, a, b) || (!!retiming && doesJump(retiming, layer.transform, a, b))
}

/** `transform` is that of the property's layer. */
function doesJump(property: AnimatedProperty, transform: Transform, a: number, b: number): boolean {
  const { opacity, position, scale, anchor } = transform
  // A layer that only flickers is one view all the time, and a pose is held while the shutter is open.
  if (property === opacity) return false
  if (isPosed(property) && Object.values(transform).includes(property)) return false
  const modifiers = enabledModifiers(property)
  // What steps from frame to frame stands still while the shutter is open.
  if (modifiers.some(({ type }) => type === 'framedrop')) return false
  const [from, to] = a < b ? [a, b] : [b, a]
  const loop = modifiers.findLast((modifier) => modifier.type === 'loop')
  if (!loop) return leavesHold(property, from, to)
  // Angles and effects come round to where they began.
  const jumpsBack = [position, scale, anchor].some((other) => other === property)
  return loopJumps(property, loop, from, to, jumpsBack)
}
