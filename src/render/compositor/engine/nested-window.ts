import { averageAffineScale, invertLayerMatrix } from '../../../document/geometry/affine-2d.ts'
import { boundsOfRect, mapBounds, rectOfBounds } from '../../../document/geometry/bounds.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { snapRasterScale } from '../../content/raster/raster-scale.ts'
import { allPixels, pixelCount, touchedPixels } from '../../gpu/pixel-rect.ts'
import { steppedUp } from '../layer-effects/pad-geometry.ts'
import { scaledSize } from './buffer-space.ts'
import type { EngineContext } from './engine-context.ts'

/** What is drawn of a nested composition, and how finely. */
export interface NestedWindow {
  /** Pixels per composition pixel. */
  readonly resScale: number
  /** Within the whole composition at that scale. */
  readonly rect: Rect
}

/** Pixels beyond those that are seen, for smoothing and for effects that look at their neighbours. */
const MARGIN = 16
/** A composition that is enlarged is drawn whole as long as that takes no more than so many times its seen pixels. */
const MOST_WASTE = 4

/**
 * The whole composition where that is affordable. One that is larger than a texture, or enlarged for a camera near by,
 * is drawn only where it is seen, and more coarsely if even that doesn't fit. Null when nothing of it is seen.
 */
export function nestedWindow(engine: EngineContext, child: Composition, toBuffer: Affine2D): NestedWindow | null {
  const { scope, frame, maxTextureSide } = engine
  // The effects of adjustment layers may fetch pixels from anywhere in the composition.
  const canBeCut = !child.layers.some(({ adjustment, visible }) => adjustment && visible)
  const needed = Math.max(1, snapRasterScale(averageAffineScale(toBuffer)))
  // A render that is larger than its composition has as many more pixels to see.
  const finestWhole = Math.sqrt(MOST_WASTE) * frame.enlargement
  let resScale = Math.min(scope.resScale, canBeCut ? needed : Math.min(needed, finestWhole))
  for (;;) {
    const whole = allPixels(scaledSize(child, resScale))
    const seen = seenPixels(engine, child, toBuffer, resScale)
    if (!seen) return null
    const part = canBeCut ? steppedWithin(seen, whole) : whole
    const isAffordable = resScale <= 1 || pixelCount(whole) <= MOST_WASTE * pixelCount(part)
    const rect = isAffordable && Math.max(whole.w, whole.h) <= maxTextureSide ? whole : part
    if (Math.max(rect.w, rect.h) <= maxTextureSide) return { resScale, rect }
    resScale *= (0.98 * maxTextureSide) / Math.max(rect.w, rect.h)
  }
}

function seenPixels({ scope }: EngineContext, child: Composition, toBuffer: Affine2D, resScale: number): Rect | null {
  const toLayer = invertLayerMatrix(toBuffer)
  if (!toLayer) return null
  const { width, height } = scaledSize(child, resScale)
  const inLayer = mapBounds(toLayer, boundsOfRect(allPixels(scope)))
  const seen = mapBounds([resScale, 0, 0, resScale, width / 2, height / 2], inLayer)
  return touchedPixels(rectOfBounds(seen), width, height, MARGIN)
}

/** Few sizes and places, so that a moving layer doesn't need new buffers in every frame. */
function steppedWithin(seen: Rect, whole: Rect): Rect {
  const side = (start: number, length: number, all: number) => {
    const size = Math.min(all, steppedUp(length + MARGIN))
    return [Math.min(start - (start % MARGIN), all - size), size] as const
  }
  const [[x, w], [y, h]] = [side(seen.x, seen.w, whole.w), side(seen.y, seen.h, whole.h)]
  return { x, y, w, h }
}
