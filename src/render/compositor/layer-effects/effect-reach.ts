import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type {
  BlurProfile,
  EffectPass,
  EffectPlace,
  PassBlur,
  PictureReach,
} from '../../../document/effects/effect-types.ts'
import { invertLayerMatrix } from '../../../document/geometry/affine-2d.ts'
import {
  type Bounds,
  EVERYWHERE,
  growBounds,
  intersectBounds,
  isFiniteBounds,
  mapBounds,
  uniteBounds,
} from '../../../document/geometry/bounds.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { boxOfReach } from '../../effects/shaders/pass-reach.ts'

// What follows from how far the passes of effects say that they reach.

type ReachingPass = PictureReach & Partial<Pick<EffectPass, 'blurs' | 'isNeutral' | 'needsOriginal'>>

export function passesInForce<Pass extends ReachingPass>(passes: readonly Pass[], params: EvaluatedParams): Pass[] {
  return passes.filter((pass) => !pass.isNeutral?.(params))
}

export function reachingPasses({ effectId, params }: EvaluatedEffect): readonly ReachingPass[] {
  const definition = EffectRegistry.get(effectId)
  return passesInForce<ReachingPass>(definition?.reach ?? definition?.passes ?? [], params)
}

/** Whether an effect's pixels depend on others, which may lie beyond the frame. */
export function readsAround(effect: EvaluatedEffect): boolean {
  return reachingPasses(effect).some(({ reads, blurs }) => reads ?? blurs)
}

/** In sizes of the blur. */
function reachOfProfile(profile: BlurProfile | undefined): number {
  // A gaussian ends at three times its sigma, which is half of its size.
  if (!profile) return 1.5
  // Halving and enlarging carry a disc's blur a little beyond its radius.
  if (profile.kind === 'disc') return 1.25
  return profile.kind === 'boxes' ? profile.count : 1 + 1 / profile.side
}

function reachOfBlur(blur: PassBlur, scale: number): Bounds {
  const { size, leastPixels = 0, profile, direction = { x: 1, y: 1 } } = blur
  const reach = reachOfProfile(profile) * Math.max(leastPixels, size * scale)
  return boxOfReach(Math.abs(direction.x) * reach, Math.abs(direction.y) * reach)
}

/** How far a pass reads its blurs, and how far these read. */
interface PassReach {
  ofPass: Bounds
  ofBlurs: Bounds
}

const OWN_PLACE = boxOfReach(0)

function reachOf({ reads, blurs }: ReachingPass, params: EvaluatedParams, place: EffectPlace): PassReach {
  const ofBlurs = (blurs?.(params, 0) ?? []).map((blur) => reachOfBlur(blur, place.scale))
  return { ofPass: reads?.(params, place) ?? OWN_PLACE, ofBlurs: ofBlurs.reduce(uniteBounds, OWN_PLACE) }
}

/** What lies between two pixels takes both. */
const withNeighbours = (reach: Bounds) => growBounds(reach, 1, 1)

/** All that is read for an area. */
function readFor(area: Bounds, reach: Bounds = OWN_PLACE): Bounds {
  return {
    minX: area.minX + reach.minX,
    minY: area.minY + reach.minY,
    maxX: area.maxX + reach.maxX,
    maxY: area.maxY + reach.maxY,
  }
}

/** What a pass looks at of its input, or of the blurs of that, to draw an area. */
export function readByPass(area: Bounds, { reads }: ReachingPass, params: EvaluatedParams, place: EffectPlace): Bounds {
  return readFor(area, reads && withNeighbours(reads(params, place)))
}

/** All for which an area is read. */
function carriedFrom({ minX, minY, maxX, maxY }: Bounds, reach: Bounds): Bounds {
  return { minX: minX - reach.maxX, minY: minY - reach.maxY, maxX: maxX - reach.minX, maxY: maxY - reach.minY }
}

/** What is looked at of the pictures that passes draw and read, when only an area of an effect's result is. */
interface PassAreas {
  output: Bounds
  /** Of its input, or of the blurs of that. */
  read: Bounds
  /** Of its input. */
  input: Bounds
}

/** In order, for passes that are in force. */
export function areasOfPasses(
  passes: readonly ReachingPass[],
  params: EvaluatedParams,
  shown: Bounds,
  place: EffectPlace,
): { passes: PassAreas[]; input: Bounds } {
  const areas: PassAreas[] = []
  let output = shown
  let original: Bounds | null = null
  for (const pass of passes.toReversed()) {
    const read = readByPass(output, pass, params, place)
    const input = readFor(read, pass.blurs && withNeighbours(reachOf(pass, params, place).ofBlurs))
    areas.unshift({ output, read, input })
    if (pass.needsOriginal) original = original ? uniteBounds(original, input) : input
    // Its blurs are then those of the effect's input.
    output = pass.needsOriginal ? read : input
  }
  return { passes: areas, input: original ? uniteBounds(original, output) : output }
}

/** Where an effect's input is looked at when its result is within an area; EVERYWHERE if it may fetch any pixel. */
export function areaBefore(effect: EvaluatedEffect, area: Bounds, place: EffectPlace): Bounds {
  return areasOfPasses(reachingPasses(effect), effect.params, area, place).input
}

/** Where the blurs can show that a pass reads. */
export function boundsOfBlurs(before: Bounds, pass: ReachingPass, params: EvaluatedParams, place: EffectPlace): Bounds {
  return carriedFrom(before, reachOf(pass, params, place).ofBlurs)
}

/** Where pictures can show on their way through the passes of an effect. */
interface ShownBounds {
  original: Bounds
  current: Bounds
}

/** Where the picture can show that a pass draws; EVERYWHERE if that can't be said. */
export function boundsAfterPass(
  { original, current }: ShownBounds,
  pass: ReachingPass,
  params: EvaluatedParams,
  place: EffectPlace,
): Bounds {
  const before = pass.needsOriginal ? uniteBounds(original, current) : current
  if (pass.staysWithin?.(params)) return before
  if (pass.shows) {
    if (!isFiniteBounds(before)) return EVERYWHERE
    const toLayer = invertLayerMatrix(place.matrix)
    return pass.shows({ before, local: toLayer ? mapBounds(toLayer, before) : before, params, place })
  }
  if (!pass.reads && !pass.blurs) return EVERYWHERE
  const { ofPass, ofBlurs } = reachOf(pass, params, place)
  if (!pass.needsOriginal || !pass.blurs) return carriedFrom(carriedFrom(before, ofBlurs), ofPass)
  return uniteBounds(current, carriedFrom(carriedFrom(original, ofBlurs), ofPass))
}

export function isClipped(
  clipToContent: boolean | ((params: EvaluatedParams) => boolean) | undefined,
  params: EvaluatedParams,
): boolean {
  return typeof clipToContent === 'function' ? clipToContent(params) : clipToContent === true
}

/** What is left of an effect's picture. Those of adjustment layers have no end. */
export function clippedToContent(shown: Bounds, { effectId, params }: EvaluatedEffect, place: EffectPlace): Bounds {
  const isWithin = !place.isAdjustment && isClipped(EffectRegistry.get(effectId)?.clipToContent, params)
  return isWithin ? mapBounds(place.matrix, place.content) : shown
}

/** Whether an effect makes transparent pixels opaque wherever they are. */
export function colorsEverything({ effectId, params }: EvaluatedEffect): boolean {
  const definition = EffectRegistry.get(effectId)
  if (!definition || definition.reach || isClipped(definition.clipToContent, params)) return false
  return passesInForce(definition.passes, params).some(
    ({ reads, blurs, shows, staysWithin }) => !reads && !blurs && !shows && !staysWithin?.(params),
  )
}

/** Where a picture can show after one more effect. */
function boundsAfterEffect(before: Bounds, effect: EvaluatedEffect, place: EffectPlace): Bounds {
  const after = reachingPasses(effect).reduce(
    (current, pass) => boundsAfterPass({ original: before, current }, pass, effect.params, place),
    before,
  )
  return clippedToContent(after, effect, place)
}

/** With the sides of other bounds in place of those that lie infinitely far away. */
export function withEnds(bounds: Bounds, ends: Bounds): Bounds {
  const side = (value: number, otherwise: number) => (Number.isFinite(value) ? value : otherwise)
  return {
    minX: side(bounds.minX, ends.minX),
    minY: side(bounds.minY, ends.minY),
    maxX: side(bounds.maxX, ends.maxX),
    maxY: side(bounds.maxY, ends.maxY),
  }
}

/**
 * How far a layer's effects carry its picture beyond the given content, with everything in between. Effects that may
 * draw anywhere, and light that fades, count as far as `visible`.
 */
export function shownThroughEffects(content: Bounds, place: EffectPlace, visible: Bounds): Bounds {
  let reached = content
  let all = content
  for (const effect of place.effects) {
    const ends = uniteBounds(reached, visible)
    const after = boundsAfterEffect(reached, effect, place)
    const isCut = reachingPasses(effect).some(({ fades }) => fades)
    reached = isCut ? (intersectBounds(after, ends) ?? reached) : withEnds(after, ends)
    all = uniteBounds(all, reached)
  }
  return all
}
