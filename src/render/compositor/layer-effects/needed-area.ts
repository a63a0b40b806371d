import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EvaluatedEffect } from '../../../document/evaluation/frame-types.ts'
import { multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, growBounds, intersectBounds, uniteBounds } from '../../../document/geometry/bounds.ts'
import { boundsAfterEffect } from './effect-bounds.ts'
import type { EffectSpace } from './distorted-bounds.ts'
import { effectReach, shadowSoftness } from './effect-reach.ts'
import { asFinite } from '../../effects/catalogue/param-values.ts'

/** Transparent pixels that a picture needs round it, so that what reads beyond the buffer reads transparency. */
const BORDER = 2

/**
 * The area that an effect's input is needed in, when its output is needed in the given one. Null for effects that
 * fetch pixels from anywhere.
 */
export function areaBefore(
  effect: EvaluatedEffect,
  area: Bounds,
  { matrix, scale }: Pick<EffectSpace, 'matrix' | 'scale'>,
): Bounds | null {
  const inComp = scale === 1 ? matrix : multiplyAffine2D([1 / scale, 0, 0, 1 / scale, 0, 0], matrix)
  const reach = effectReach(effect, inComp)
  if (reach) return growBounds(area, reach.x * scale + 1, reach.y * scale + 1)
  return EffectRegistry.get(effect.effectId)?.padded ? null : area
}

/**
 * Everything that has to be drawn of a layer and of the pictures between its effects, so that its final picture is
 * right within the frame. `content` is null when the layer may show anywhere. Then, and where effects fetch pixels from
 * anywhere, nothing is drawn beyond `space.visible`. The inputs of effects before `first` don't count.
 */
export function neededArea(
  content: Bounds | null,
  effects: readonly EvaluatedEffect[],
  frame: Bounds,
  space: EffectSpace & { visible: Bounds },
  first = 0,
): Bounds {
  /** Where each effect's input is needed, and at the end the final picture. */
  const areas: (Bounds | null)[] = [frame]
  for (const effect of effects.toReversed()) areas.unshift(areas[0]! && areaBefore(effect, areas[0], space))
  let all = frame
  let shown = content
  for (const [index, effect] of effects.entries()) {
    if (index >= first) {
      const border = borderOf(effect, space)
      const part = overlap(shown && growBounds(shown, border, border), areas[index]!, space.visible)
      if (part) all = uniteBounds(all, part)
    }
    shown = shown && boundsAfterEffect(shown, effect, { ...space, effects, visible: areas[index + 1] ?? space.visible })
  }
  return all
}

function overlap(picture: Bounds | null, area: Bounds | null, otherwise: Bounds): Bounds | null {
  return picture && area ? intersectBounds(picture, area) : (picture ?? area ?? otherwise)
}

/**
 * Glows are worked out on ever smaller copies, whose outermost pixels must be transparent too. Shadows are softened
 * where the layer is and only then moved, for which all of the soft edge must be there.
 */
function borderOf({ effectId, params }: EvaluatedEffect, { scale }: EffectSpace): number {
  const reach = effectId === 'glow' ? 4 * asFinite(params['radius']) : shadowSoftness(params)
  return Math.max(BORDER, reach * scale)
}
