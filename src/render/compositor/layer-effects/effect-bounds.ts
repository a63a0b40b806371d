/*
 * Works out how far effects carry a layer's picture, so that room can be kept for it.
 * `effectBoundsGrowth` feeds the bounds through the effects in order and gathers all that was
 * reached on the way. For a single effect, `boundsAfterEffect` tries clipping to the content
 * first, then the rules in `GROWTH`, then `DISTORTED_BOUNDS`, and last whether the effect is
 * padded. Where an effect may draw anywhere, the visible area is added, if there is one.
 */
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { invertLayerMatrix, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/geometry/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite } from '../../effects/catalogue/param-values.ts'
import { transformEffectMatrix } from '../../effects/shaders/transform-effect-matrix.ts'
import {
  type Bounds,
  growBounds,
  mapBounds,
  moveBounds,
  sizeOfBounds,
  uniteBounds,
} from '../../../document/geometry/bounds.ts'
import { DISTORTED_BOUNDS, type EffectSpace } from './distorted-bounds.ts'
import { effectReach, shadowOffset, shadowSoftness } from './effect-reach.ts'
import { spectrumBounds } from './spectrum-extent.ts'

/**
 * How far a layer's effects carry its picture beyond the given content, with everything in between. The matrix leads
 * from layer pixels to composition pixels, in which the bounds are given.
 */
export function effectBoundsGrowth(
  content: Bounds,
  matrix: Affine2D,
  effects: readonly EvaluatedEffect[],
  visible: Bounds | null = null,
  contentSize?: Vec2,
): Bounds {
  // A matrix that flattens the layer has no inverse; the content's size is then taken as it
  // stands, in composition pixels.
  const inverse = invertLayerMatrix(matrix)
  const size = contentSize ?? sizeOfBounds(inverse ? mapBounds(inverse, content) : content)
  const space = { matrix, scale: 1, content, contentSize: size, visible, effects }
  let reached = content
  // Kept apart from `reached`, which can shrink or move away. If a transform takes content from
  // 0–100 to 300–400, `reached` is 300–400 but `all` is 0–400, because the earlier picture is
  // still needed as the effect's input.
  let all = content
  for (const effect of effects) {
    reached = boundsAfterEffect(reached, effect, space)
    all = uniteBounds(all, reached)
  }
  return all
}

/** Where a picture can show after one more effect. */
export function boundsAfterEffect(before: Bounds, effect: EvaluatedEffect, space: EffectSpace): Bounds {
  const { effectId, params } = effect
  const definition = EffectRegistry.get(effectId)
  // Clipping wins over the rules below and also drops what earlier effects had added.
  if (isClipped(definition?.clipToContent, params)) return space.content
  const rule = GROWTH.get(effectId)
  if (rule) return rule(before, effect, space)
  const distorted = DISTORTED_BOUNDS.get(effectId)
  if (distorted) {
    const inverse = invertLayerMatrix(space.matrix)
    // Without an inverse there are no layer pixels to go back to, so the rule gets the bounds
    // unchanged.
    const local = inverse ? mapBounds(inverse, before) : before
    return distorted({ before, local, params, space })
  }
  // An effect without a rule that is marked as padded may draw beyond the picture by an unknown
  // distance.
  return definition?.padded ? withVisible(before, space) : before
}

export function isClipped(
  clipToContent: boolean | ((params: EvaluatedParams) => boolean) | undefined,
  params: EvaluatedParams,
): boolean {
  return typeof clipToContent === 'function' ? clipToContent(params) : clipToContent === true
}

/**
 * Takes and returns bounds in the pixels of `space`, not in layer pixels.
 */
type GrowthRule = (before: Bounds, effect: EvaluatedEffect, space: EffectSpace) => Bounds

function withVisible(before: Bounds, { visible }: EffectSpace): Bounds {
  return visible ? uniteBounds(before, visible) : before
}

const unchanged: GrowthRule = (before) => before

const grown: GrowthRule = (before, effect, { matrix, scale }) => {
  // The reach is measured in composition pixels, so the matrix is freed of `scale` first and the
  // result multiplied by it: at scale 0.5, a reach of 30 grows the bounds by 15.
  const reach = effectReach(effect, unscaled(matrix, scale))
  return reach ? growBounds(before, reach.x * scale, reach.y * scale) : before
}

function unscaled(matrix: Affine2D, scale: number): Affine2D {
  // The factor stands on the left because `scale` belongs to the side the matrix leads to. It
  // divides the translation as well.
  return scale === 1 ? matrix : multiplyAffine2D([1 / scale, 0, 0, 1 / scale, 0, 0], matrix)
}

const grownWhile =
  (isGrowing: (params: EvaluatedParams) => boolean): GrowthRule =>
  (before, effect, space) =>
    isGrowing(effect.params) ? grown(before, effect, space) : before

/** With its edge pixels repeated, a blur keeps the layer's outline. */
const blurred = grownWhile((params) => asFinite(params['repeatEdge']) < 0.5)

const shadowed: GrowthRule = (before, { params }, { scale }) => {
  // Offset and softness are in composition pixels and are scaled on use. With softness 10, an
  // offset of 30, 40 and scale 0.5, a box from 0 to 100 softens to −5 to 105. The union with its
  // moved copy spans −5 to 120 across and −5 to 125 down.
  const { x, y } = shadowOffset(params)
  const softness = shadowSoftness(params) * scale
  // It is softened where the layer is, and then moved.
  const soft = growBounds(before, softness, softness)
  return uniteBounds(soft, moveBounds(soft, x * scale, y * scale))
}

/** Alpha taken from a colour can be opaque anywhere. */
const alphaReplaced: GrowthRule = (before, { params }, space) =>
  Math.round(asFinite(params['takeAlpha'], 3)) === 3 ? before : withVisible(before, space)

/** Transitions that push or stretch the layer out of the way. */
const pushedAway: GrowthRule = (before, { params }, space) =>
  asFinite(params['completion']) > 0 ? withVisible(before, space) : before

/** Light falls beside the layer too. */
const lit: GrowthRule = (before, _effect, space) => withVisible(before, space)

/**
 * An inverted fill colours what the picture doesn't cover.
 */
const filled: GrowthRule = (before, { params }, space) =>
  asFinite(params['invert']) > 0.5 ? withVisible(before, space) : before

const withSpectrum: GrowthRule = (before, { params }, space) => {
  // Gets the whole space, since a spectrum may follow a mask found through the layer's effects.
  // Without bounds of its own it may be anywhere visible.
  const spectrum = spectrumBounds(params, space)
  return spectrum ? uniteBounds(before, spectrum) : withVisible(before, space)
}

const transformed: GrowthRule = (before, { params }, { matrix }) => {
  const inverse = invertLayerMatrix(matrix)
  if (!inverse) return before
  // The effect's matrix works in layer pixels. Read from the right, the product goes from the
  // bounds to the layer, applies the effect and comes back. The old place is not included;
  // `effectBoundsGrowth` adds it.
  return mapBounds(multiplyAffine2D(matrix, multiplyAffine2D(transformEffectMatrix(params), inverse)), before)
}

/**
 * An id found here is not looked for in `DISTORTED_BOUNDS`, nor is its `padded` flag read. The
 * `unchanged` entries rely on that: without them, a padded effect would take in the whole visible
 * area.
 */
const GROWTH: ReadonlyMap<string, GrowthRule> = new Map<string, GrowthRule>([
  ['gaussian-blur', blurred],
  ['directional-blur', blurred],
  ['cc-cross-blur', blurred],
  ['fast-box-blur', blurred],
  ['lens-blur', blurred],
  ['blur-map', grownWhile((params) => asFinite(params['repeatEdge']) < 0.5 && Boolean(params['mapLayer']))],
  [
    'channel-blur',
    (before, effect, space) => {
      // Only alpha changes the outline.
      const params = { ...effect.params, redBlur: 0, greenBlur: 0, blueBlur: 0 }
      // A copy with the three colour blurs at 0, so that the reach comes from the alpha blur alone
      // and the evaluated effect stays as it was.
      return blurred(before, { ...effect, params }, space)
    },
  ],
  ['glow', grownWhile((params) => asFinite(params['intensity'], 1) > 0)],
  ['drop-shadow', shadowed],
  ['long-shadow', shadowed],
  ['inner-shadow', shadowed],
  ['fill', filled],
  ['audio-spectrum', withSpectrum],
  ['cc-light-rays', lit],
  ['minimax', grownWhile((params) => Math.round(asFinite(params['operation'])) === 0)],
  ['alpha-offset', grownWhile((params) => asFinite(params['choke']) < 0)],
  ['pixelize', blurred],
  ['sand', blurred],
  ...['emboss', 'voronoi-mosaic', 'vitrification', 'acidic-decay'].map((id) => [id, grown] as const),
  ['cc-radial-scalewipe', pushedAway],
  ['cc-scale-wipe', pushedAway],
  ['wrap', (_before, _effect, { content }) => content],
  ['ripple', grown],
  ['wave-distort', grown],
  ['turbulent-displace', grown],
  ['transform-fx', transformed],
  ['swap-channels', alphaReplaced],
  ['swap-hsv', alphaReplaced],
  ...['high-pass-filter', 'sharpen', 'unsharp-mask', 'detail-sharpen', 'edge-detect', 'cc-light-sweep'].map(
    (id) => [id, unchanged] as const,
  ),
])
