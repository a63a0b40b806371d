import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { type Bounds, sizeOfBounds } from '../../../document/geometry/bounds.ts'
import { actsAsAdjustmentLayer } from '../../../document/records/value-predicates.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { LayerState } from '../../content/raster/layer-job.ts'

// Effects that repeat or move a layer's content can show what lies far outside of the buffer. When such an effect comes
// first, the content is drawn in the middle of the buffer and read from there.

export const ARRAY_EFFECTS = new Set(['linear-array', 'radial-array', 'path-array', 'transform-fx', 'tile-edges'])
const COLOR_EFFECTS = new Set(['exposure', 'brightness-contrast', 'hue-saturation'])
/** Between the content and each side of the buffer. */
const MARGIN = 2

/** The index of the effect whose input may be drawn at another place, or -1. */
export function firstArrayEffectIndex({ layer, effects }: LayerState): number {
  const first = effects.findIndex(({ effectId }) => !COLOR_EFFECTS.has(effectId))
  if (first < 0 || !ARRAY_EFFECTS.has(effects[first]!.effectId) || actsAsAdjustmentLayer(layer)) return -1
  const readsOriginal = effects.some(({ effectId }) =>
    EffectRegistry.get(effectId)?.passes.some(({ needsLayerOriginal }) => needsLayerOriginal),
  )
  return readsOriginal ? -1 : first
}

/** The offset that brings content into a buffer in which it doesn't lie at the given one. Null when it does, or can't. */
export function recenterOffset(content: Bounds, width: number, height: number, offset: Vec2): Vec2 | null {
  const size = sizeOfBounds(content)
  const isKnown = [size.x, size.y, width, height, offset.x, offset.y].every(Number.isFinite)
  if (!isKnown || size.x <= 0 || size.y <= 0) return null
  if (size.x + 2 * MARGIN > width || size.y + 2 * MARGIN > height) return null
  // By even numbers, as GPUs compare neighbours by pairs of pixels.
  const place = (min: number, max: number, side: number, at: number) =>
    min + at >= MARGIN && max + at <= side - MARGIN
      ? at
      : at + 2 * Math.round(((side - (max - min)) / 2 - min - at) / 2)
  const x = place(content.minX, content.maxX, width, offset.x)
  const y = place(content.minY, content.maxY, height, offset.y)
  return x === offset.x && y === offset.y ? null : { x, y }
}
