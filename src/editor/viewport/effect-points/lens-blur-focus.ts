/*
 * Finds the lens blur that the viewport shows handles for, reads its focus geometry at one time,
 * and turns drags of those handles into property writes. A drag keeps the values and the press
 * point it began with. On each pointer update it looks the effect up again for a current mapper,
 * converts the pointer to the layer's pixels and hands it to the edit for the dragged part.
 * Because edits start from the kept values and not from what was last written, repeated updates
 * don't add up.
 */
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { type OverlayMapper, overlayMapperForLayer } from '../../../document/layers/overlay-mapper.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { isVec2 } from '../../../document/records/value-predicates.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { lockPointToAxis } from '../../services/viewport-input-state.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { writeProperties } from '../../state/write-properties.ts'
import type { BoxDrag } from '../drawing/box-drag.ts'
import { DRAG_THRESHOLD } from '../drawing/point-drags.ts'
import { isLayerEditable, type LayerEffect, selectedEffectsOf } from '../drawing/selected-effects.ts'

/** What a lens blur leaves sharp, by its parameters, in the layer's own pixels. */
interface FocusValues {
  center: Vec2
  /**
   * Radii, not full widths: the outer ellipse lies size.x to either side of the center.
   */
  size: Vec2
  /** How much of the size is quite sharp. */
  innerScale: number
  linearStart: Vec2
  linearEnd: Vec2
}

export interface LensBlurFocus extends LayerEffect {
  shape: 'radial' | 'linear'
  values: FocusValues
  mapper: OverlayMapper
}

/**
 * Indexed by the rounded mode, so 1.4 is radial. Mode 0 gives null and a number past the end gives
 * undefined; both mean that there is nothing to show.
 */
const SHAPES = [null, 'radial', 'linear'] as const

/** That of the uppermost layer with a selected lens blur, whether or not it shows: lower ones never take its place. */
export function lensBlurFocus(comp: Composition, selectedIds: readonly string[], time: number): LensBlurFocus | null {
  for (const layer of comp.layers) {
    const effect = selectedEffectsOf(layer, selectedIds).find(({ effectId }) => effectId === 'lens-blur')
    if (!effect) continue
    const shape = SHAPES[Math.round(numberAt(effect, 'mode', time, 0))]
    if (!shape || !isLayerEditable(comp, layer, time)) return null
    return { layer, effect, shape, values: valuesAt(effect, time), mapper: overlayMapperForLayer(comp, layer, time) }
  }
  return null
}

function valuesAt(effect: EffectInstance, time: number): FocusValues {
  const point = (id: string, x: number, y: number): Vec2 => {
    const value = valueAt(effect, id, time)
    // A missing parameter and one of another type both end up at the fallback.
    return isVec2(value) ? value : { x, y }
  }
  return {
    center: point('center', 0, 0),
    size: point('size', 200, 200),
    innerScale: numberAt(effect, 'innerScale', time, 0.4),
    linearStart: point('linearStart', 0, -150),
    linearEnd: point('linearEnd', 0, 150),
  }
}

function valueAt({ params }: EffectInstance, id: string, time: number) {
  // Only the effect's own parameters count, not names that every object inherits.
  const property = Object.hasOwn(params, id) ? params[id] : undefined
  return property && interpolateKeyframes(property, time)
}

function numberAt(effect: EffectInstance, id: string, time: number, fallback: number): number {
  const value = valueAt(effect, id, time)
  return typeof value === 'number' ? value : fallback
}

export type FocusPart = 'center' | 'outerX' | 'outerY' | 'outerEdge' | 'inner' | 'innerEdge' | 'start' | 'end' | 'axis'

/**
 * All three arguments are in the layer's pixels: the values when the drag began, the pointer now,
 * and where it was pressed. The keys of the result must be parameter ids, as they become part of
 * the written path.
 */
type FocusEdit = (start: FocusValues, place: Vec2, pressed: Vec2) => Partial<FocusValues>

const atLeastOne = (length: number) => Math.max(length, 1)

/** The distance from the middle, where the outer ellipse has 1. */
function reachOf({ center, size }: FocusValues, { x, y }: Vec2): number {
  // With a size of 200 by 100, a point 100 to the right of the center gives 0.5 and one 100 below
  // it gives 1. The tiny minimum avoids a division by zero.
  return Math.hypot((x - center.x) / Math.max(size.x, 1e-4), (y - center.y) / Math.max(size.y, 1e-4))
}

/**
 * The cap keeps the inner ellipse inside the outer one, even when the pointer leaves it.
 */
const setInnerScale: FocusEdit = (start, place) => ({ innerScale: Math.min(reachOf(start, place), 0.98) })

const EDITS: Readonly<Record<FocusPart, FocusEdit>> = {
  center: (_, center) => ({ center }),
  outerX: ({ center, size }, { x }) => ({ size: { x: atLeastOne(Math.abs(x - center.x)), y: size.y } }),
  outerY: ({ center, size }, { y }) => ({ size: { x: size.x, y: atLeastOne(Math.abs(y - center.y)) } }),
  // Both radii grow by the same factor, which keeps the ellipse's proportions until a radius meets
  // the minimum of 1: 200 by 100 dragged to a reach of 1.5 becomes 300 by 150.
  outerEdge(start, place) {
    const growth = Math.max(reachOf(start, place), 0.01)
    return { size: { x: atLeastOne(start.size.x * growth), y: atLeastOne(start.size.y * growth) } }
  },
  inner: setInnerScale,
  innerEdge: setInnerScale,
  start: (_, linearStart) => ({ linearStart }),
  end: (_, linearEnd) => ({ linearEnd }),
  // Both ends shift by the way from the press to the pointer, so the line keeps its length and
  // direction and doesn't jump to the pointer.
  axis({ linearStart, linearEnd }, place, pressed) {
    const moved = ({ x, y }: Vec2) => ({ x: x + place.x - pressed.x, y: y + place.y - pressed.y })
    return { linearStart: moved(linearStart), linearEnd: moved(linearEnd) }
  },
}

/** Those that move as a whole, and so along one axis with Shift. */
const MOVED_PARTS: ReadonlySet<FocusPart> = new Set(['center', 'start', 'end', 'axis'])

export function createFocusDrag(focus: LensBlurFocus, part: FocusPart, start: Vec2): BoxDrag | null {
  const { effect, values, mapper } = focus
  const pressed = mapper.toLocal(start)
  if (!pressed) return null
  return {
    threshold: DRAG_THRESHOLD,
    update({ point, shiftKey }) {
      const { project, currentTime } = editorStore.getState()
      const comp = getActiveComp(project)
      // Searched by the effect's own id, so the drag doesn't depend on what is selected by now.
      const now = comp && lensBlurFocus(comp, [effect.id], currentTime)
      // The lock works on viewport points, before the mapping, so the axes are those of the screen
      // and not of a turned layer.
      const place = now?.mapper.toLocal(shiftKey && MOVED_PARTS.has(part) ? lockPointToAxis(start, point) : point)
      if (!now || !place) return {}
      const writes = Object.entries(EDITS[part](values, place, pressed)).map(([id, value]) => ({
        id: now.layer.id,
        path: `effects.${effect.id}.${id}`,
        value,
      }))
      writeProperties(writes, currentTime)
      return {}
    },
  }
}
