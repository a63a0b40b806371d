/*
 * Carries a paint edit made on one layer over to the layers that `editTargets` yields for it. A
 * callback looks at a target, finds that layer's own slot through `equivalentPaintSlot`, and
 * returns null to leave it alone or a function that makes the change. Whole paints are written by
 * `setLayerPaint`, while plain colours go to a property at a given time or, for text strokes, to
 * the character style. Gradient ends pass between layers as composition points, which `paintedBox`
 * turns from and into fractions of a layer's box.
 */
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { isGradientPaint } from '../../../document/records/value-predicates.ts'
import type { Color, Gradient, Paint, Vec2 } from '../../../document/records/value-types.ts'
import { paintActions, paintOfSlot } from '../actions/paint.ts'
import { propertyValueActions } from '../actions/property-values.ts'
import { textStyleActions } from '../actions/text-styles.ts'
import { findActiveLayer } from '../document-lookups.ts'
import type { PaintSlot } from '../editor-store-types.ts'
import { equivalentPaintSlot, PAINT_SLOT_PATHS } from '../properties/matching-properties.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { withEditedColor, withEditedStops } from '../properties/value-edits.ts'
import { getState } from '../store-state.ts'
import { editTargets } from './multi-edit-targets.ts'
import { paintedBox } from './painted-box.ts'

/** Paints the slot of each layer that answers the edited one; null from `paintFor` leaves a layer out. */
function paintTargets(layerId: string, slot: PaintSlot, paintFor: (own: Paint | null, target: Layer) => Paint | null) {
  editTargets(layerId, (target) => {
    const ownSlot = equivalentPaintSlot(slot, target)
    // Without a matching slot this is null at once, so `paintFor` runs only for layers that have
    // one.
    const paint = ownSlot && paintFor(paintOfSlot(target, ownSlot), target)
    // Characters have no path for the colours to run along.
    if (!paint || (ownSlot === 'textStroke' && paint.type === 'path')) return null
    return () => paintActions.setLayerPaint(target.id, ownSlot, paint)
  })
}

export function setPaintOnSelection(layerId: string, slot: PaintSlot, paint: Paint | null): void {
  // Null can't go through `paintTargets`, where it means leaving a layer out, so clearing has its
  // own loop below.
  if (paint) return paintTargets(layerId, slot, () => paint)
  editTargets(layerId, (target) => {
    const ownSlot = equivalentPaintSlot(slot, target)
    return ownSlot && (() => paintActions.setLayerPaint(target.id, ownSlot, null))
  })
}

/** Layers without the paint stay without it. */
export function endGradientsOnSelection(layerId: string, slot: PaintSlot): void {
  editTargets(layerId, (target) => {
    const ownSlot = equivalentPaintSlot(slot, target)
    const isGradient = ownSlot && isGradientPaint(paintOfSlot(target, ownSlot) ?? undefined)
    return isGradient ? () => paintActions.setLayerPaint(target.id, ownSlot, null) : null
  })
}

/**
 * Text strokes are excluded because they are coloured through character styles here, not through a
 * property path.
 */
function plainColor(layer: Layer, slot: Exclude<PaintSlot, 'textStroke'>, time: number): Color {
  return interpolateKeyframes(getPropertyAtPath(layer, PAINT_SLOT_PATHS[slot]) as AnimatedProperty<Color>, time)
}

export function setPaintColorOnSelection(layerId: string, slot: PaintSlot, color: Color, time: number): void {
  editTargets(layerId, (target, edited) => {
    const ownSlot = equivalentPaintSlot(slot, target)
    if (!ownSlot) return null
    if (ownSlot !== 'textStroke') {
      // With a text stroke as the edited slot there is no old colour to compare with through
      // `plainColor`, so the other layers take the new colour whole.
      const isOther = target !== edited && slot !== 'textStroke'
      const own = isOther
        ? withEditedColor(plainColor(target, ownSlot, time), plainColor(edited, slot, time), color)
        : color
      return () => propertyValueActions.setPropertyValue(target.id, PAINT_SLOT_PATHS[ownSlot], own, time)
    }
    // The stroke of the edited text is styled by its characters.
    return target === edited ? null : () => textStyleActions.setTextRangeStyle(target.id, { strokeColor: color })
  })
}

/** Each layer keeps the place and kind of its own gradient. */
export function setGradientStopsOnSelection(layerId: string, slot: PaintSlot, { stops }: { stops?: Gradient }): void {
  const edited = findActiveLayer(getState().project, layerId)
  // The old stops of the edited layer are the common basis for all targets: `withEditedStops` gets
  // a target's own stops, these, and the new ones. They are an empty list when the layer or its
  // stops are missing.
  const from = (edited && paintOfSlot(edited, slot)?.stops) ?? []
  paintTargets(layerId, slot, (own) => {
    if (!own || !isGradientPaint(own)) return null
    return { ...own, ...(stops && { stops: withEditedStops(own.stops ?? [], from, stops) }) }
  })
}

export function reversedGradient(paint: Paint): Paint {
  if (paint.type === 'linear') {
    const { start, end, ...others } = paint
    // The stops stay as they are, since swapping the ends already turns them round. An end that is
    // missing stays missing on the other side: a paint with only `start` comes out with only
    // `end`.
    return { ...others, ...(end && { start: end }), ...(start && { end: start }) }
  }
  // Mirrored positions come out in descending order and need sorting: 0, 0.2 and 1 become 1, 0.8
  // and 0, then 0, 0.8 and 1. The sort works on the array made by `map`, so the given paint is not
  // changed.
  const stops = paint.stops?.map((stop) => ({ ...stop, pos: 1 - stop.pos })).sort((a, b) => a.pos - b.pos)
  return { ...paint, ...(stops && { stops }) }
}

export function reverseGradientOnSelection(layerId: string, slot: PaintSlot): void {
  paintTargets(layerId, slot, (own) => (own && isGradientPaint(own) ? reversedGradient(own) : null))
}

/** `start` and `end` lie in the composition: the gradient runs through all layers as one. */
export function setGradientEndsOnSelection(
  layerId: string,
  slot: PaintSlot,
  paint: Paint,
  start: Vec2,
  end: Vec2,
): void {
  paintTargets(layerId, slot, (_, target) => {
    const box = paintedBox(target)
    // Each end falls back to the fraction in `paint` when the layer has no box or the point can't
    // be mapped. In an unrotated, unscaled box 200 wide that begins at x 100, a point at x 150
    // becomes 0.25.
    const ends = { start: box?.toFraction(start) ?? paint.start, end: box?.toFraction(end) ?? paint.end }
    return { ...paint, ...(ends.start && { start: ends.start }), ...(ends.end && { end: ends.end }) }
  })
}

/** The ends of the paint are fractions of the edited layer's box; the other layers get them at the same place. */
export function setGradientEndsFromBox(layerId: string, slot: PaintSlot, paint: Paint): void {
  const edited = findActiveLayer(getState().project, layerId)
  const box = edited && paintedBox(edited)
  const start = paint.start && box?.toComp(paint.start)
  const end = paint.end && box?.toComp(paint.end)
  // Both ends must have a place in the composition; otherwise the layers get the same fractions,
  // each within its own box.
  if (start && end) setGradientEndsOnSelection(layerId, slot, paint, start, end)
  else setPaintOnSelection(layerId, slot, paint)
}
