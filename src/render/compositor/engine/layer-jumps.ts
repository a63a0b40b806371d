import { leavesHold } from '../../../document/evaluation/keyframe-interpolation.ts'
import { isPosed, loopJumps } from '../../../document/evaluation/modifiers/loop.ts'
import { withinFrame } from '../../../document/evaluation/open-shutter.ts'
import { timeRemapPropertyOf } from '../../../document/evaluation/time-remap.ts'
import { transformPoint3 } from '../../../document/geometry/matrix-math.ts'
import { vectorDistance } from '../../../document/geometry/vectors.ts'
import { layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import { parentsOf } from '../../../document/records/layer-lookup.ts'
import type { Layer, Transform } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { enabledModifiers } from '../../../document/records/value-predicates.ts'
import type { Vec3 } from '../../../document/records/value-types.ts'
import { animatedProperties } from './static-content.ts'

/**
 * Whether a layer or one of its parents leaves a held value for another one between the time of a frame and another
 * time, before or after it. What a film or composition shows stands still meanwhile, however it is retimed.
 */
export function jumpsBetween(comp: Composition, layer: Layer, frameTime: number, t: number): boolean {
  const { transform, props, effects } = layer
  const retiming = timeRemapPropertyOf(layer)
  const own = [transform, props, effects].flatMap(animatedProperties)
  const parents = parentsOf(comp, layer)
  return (
    own.some((property) => property !== retiming && doesJump(property, transform, frameTime, t)) ||
    parents.some((parent) =>
      animatedProperties(parent.transform).some((property) => doesJump(property, parent.transform, frameTime, t)),
    ) ||
    ([layer, ...parents].some(isPlacedByOthers) && placeJumps(comp, layer, frameTime, t))
  )
}

/** Whether a layer has come to its place by a jump since an earlier time, its poses included: that is no speed. */
export function jumpsToPlace(comp: Composition, layer: Layer, time: number, earlier: number): boolean {
  const carriers = [layer, ...parentsOf(comp, layer)]
  return (
    carriers.some(({ transform }) =>
      animatedProperties(transform).some((property) => leavesValue(property, transform, earlier, time)),
    ) ||
    (carriers.some(isPlacedByOthers) && placeJumps(comp, layer, time, earlier))
  )
}

/** Whether formulas or links decide where the layer is: they may jump wherever they like. */
function isPlacedByOthers({ transform }: Layer): boolean {
  return animatedProperties(transform).some((property) =>
    enabledModifiers(property).some(({ type }) => type === 'formula' || type === 'parent'),
  )
}

/** Of the layer, far enough apart to tell turns, too. */
const CORNERS: readonly Vec3[] = [
  { x: 0, y: 0, z: 0 },
  { x: 100, y: 0, z: 0 },
  { x: 0, y: 100, z: 0 },
]
/** In pixels: less than this can't be seen. */
const SEEN_WAY = 0.5
const MOST_HALVINGS = 16

/** Whether two layers have different places at a time. */
export function areApart(comp: Composition, a: Layer, b: Layer, t: number): boolean {
  const [one, other] = [a, b].map((layer) => layerWorldMatrix(comp, layer, t, null, true)) as [Mat4, Mat4]
  return CORNERS.some(
    (corner) => vectorDistance(transformPoint3(one, corner), transformPoint3(other, corner)) > SEEN_WAY,
  )
}

/** Of a steady way, each half of the time takes about half. A jump stays as long, however short the time becomes. */
function placeJumps(comp: Composition, layer: Layer, frameTime: number, t: number): boolean {
  const placeAt = (time: number) => {
    const world = withinFrame(frameTime, time, () => layerWorldMatrix(comp, layer, time, null, true))
    return { time, corners: CORNERS.map((corner) => transformPoint3(world, corner)) }
  }
  type Place = ReturnType<typeof placeAt>
  const wayBetween = (a: Place, b: Place) =>
    Math.max(...a.corners.map((corner, index) => vectorDistance(corner, b.corners[index]!)))
  let [from, to] = [placeAt(frameTime), placeAt(t)]
  const whole = wayBetween(from, to)
  if (!(whole > SEEN_WAY)) return false
  for (let halvings = 0; halvings < MOST_HALVINGS; halvings++) {
    const middle = placeAt((from.time + to.time) / 2)
    const [before, after] = [wayBetween(from, middle), wayBetween(middle, to)]
    if (Math.max(before, after) < 0.6 * whole) return false
    if (before > after) to = middle
    else from = middle
  }
  return true
}

/** The same for a precomp layer whose layers are drawn one by one, as they are at each moment. */
export function groupJumpsBetween(comp: Composition, layer: Layer, a: number, b: number): boolean {
  const retiming = timeRemapPropertyOf(layer)
  return jumpsBetween(comp, layer, a, b) || (!!retiming && doesJump(retiming, layer.transform, a, b))
}

/** `transform` is that of the property's layer. */
function doesJump(property: AnimatedProperty, transform: Transform, a: number, b: number): boolean {
  // A pose is held while the shutter is open.
  if (isPosed(property) && Object.values(transform).includes(property)) return false
  return leavesValue(property, transform, a, b)
}

function leavesValue(property: AnimatedProperty, transform: Transform, a: number, b: number): boolean {
  const { opacity, position, scale, anchor } = transform
  // A layer that only flickers is one view all the time.
  if (property === opacity) return false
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
