import type { Rect } from '../../../document/records/value-types.ts'
import type { LayerState } from '../../content/raster/layer-job.ts'
import { allPixels, containsPixels, largerPixels } from '../../gpu/pixel-rect.ts'
import { hasEffect } from './effect-lists.ts'
import type { EngineContext } from './engine-context.ts'
import type { DrawItem } from './engine-parts.ts'
import type { FrameJob } from './frame-job.ts'
import { uprightDrawing } from './layer-rasterizing.ts'
import { isPlainContent, routeInFrame } from './layer-routes.ts'

export interface SeenItem {
  item: DrawItem
  /** The pixels that anything will look at once the item is drawn. */
  needed: Rect
  /** Pixels that an opaque layer will cover before anything looks at them. */
  hidden: Rect | null
}

/** From the bottom up, without what is transparent or lies under an opaque layer that fills the shown pixels. */
export function seenItems(
  engine: EngineContext,
  frameJob: FrameJob,
  items: readonly DrawItem[],
  shown: Rect,
): SeenItem[] {
  if (!engine.takesShortcuts) {
    return items
      .filter(({ state }) => !state.isMatteSource && state.opacity > 0)
      .map((item) => ({ item, needed: allPixels(engine.scope), hidden: null }))
  }
  const seen: SeenItem[] = []
  let needed = shown
  let hidden: Rect | null = null
  for (const [index, item] of [...items.entries()].toReversed()) {
    const { state } = item
    if (state.isMatteSource || state.opacity <= 0) continue
    const isCovered = containsPixels(hidden, needed)
    if (isCovered && !(engine.publishesMeshes && hasMesh(state))) continue
    seen.push({ item, needed, hidden })
    if (isCovered || index === 0) continue
    if (state.layer.adjustment) {
      // Its effects may read any pixel.
      needed = allPixels(engine.scope)
      hidden = null
    } else hidden = largerPixels(hidden, coveredBy(engine, frameJob, item))
  }
  return seen.toReversed()
}

/** The editor shows these over the frame, also when the layer itself is covered. */
function hasMesh({ effects }: LayerState): boolean {
  return hasEffect(effects, 'puppet') || hasEffect(effects, 'mesh-warp')
}

function coveredBy(engine: EngineContext, { frame, camera }: FrameJob, { state, cuts }: DrawItem): Rect | null {
  const { opacity, blendMode, layer, effects } = state
  if (opacity < 1 || blendMode !== 'normal' || layer.matteLayerId || effects.length + cuts.length > 0) return null
  const job = { state, drawn: frame.comp, time: frame.time }
  const opaque = state.world ? null : uprightDrawing(engine, job)?.opaque
  return opaque && isPlainContent(routeInFrame(engine, job, camera), job) ? opaque : null
}
