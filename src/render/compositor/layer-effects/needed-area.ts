import type { EffectPlace } from '../../../document/effects/effect-types.ts'
import { type Bounds, growBounds, intersectBounds, uniteBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import {
  areasOfPasses,
  boundsAfterPass,
  boundsOfBlurs,
  clippedToContent,
  reachingPasses,
  withEnds,
} from './effect-reach.ts'

/** Transparent pixels that a picture needs round it, so that what reads beyond the buffer reads transparency. */
const BORDER = 2

interface NeededAreaJob {
  /** Where the layer shows before its effects; EVERYWHERE if that can't be said. */
  content: Bounds
  /** Where its final picture has to be right. */
  frame: Bounds
  /** Nothing is drawn further out where neither picture nor effects have an end. */
  visible: Bounds
  place: EffectPlace
  /** The pictures before this effect don't count. */
  first?: number
}

/** Everything that has to be drawn of a layer and of the pictures between and within its effects. */
export function neededArea({ content, frame, visible, place, first = 0 }: NeededAreaJob): Bounds {
  const steps = planEffects(frame, place)
  let all = frame
  const include = (picture: Bounds, area: Bounds) => {
    const part = intersectBounds(growBounds(picture, BORDER, BORDER), area)
    if (part) all = uniteBounds(all, withEnds(part, visible))
  }
  let current = content
  for (const [index, { effect, passes, areas }] of steps.entries()) {
    const original = current
    for (const [at, pass] of passes.entries()) {
      const source = pass.needsOriginal ? uniteBounds(original, current) : current
      const { input, read } = areas[at]!
      if (index >= first) {
        include(source, input)
        if (pass.blurs) include(boundsOfBlurs(source, pass, effect.params, place), read)
      }
      current = boundsAfterPass({ original, current }, pass, effect.params, place)
    }
    current = clippedToContent(current, effect, place)
  }
  return all
}

/** From the last effect to the first, each with what is looked at of its pictures. */
function planEffects(frame: Bounds, place: EffectPlace) {
  let shown = frame
  return place.effects
    .toReversed()
    .map((effect: EvaluatedEffect) => {
      const passes = reachingPasses(effect)
      const { passes: areas, input } = areasOfPasses(passes, effect.params, shown, place)
      shown = input
      return { effect, passes, areas }
    })
    .toReversed()
}
