import type { BlendMode } from '../../../document/records/layer-types.ts'
import { containsPixels } from '../gpu/pixel-rect.ts'
import { runComposite } from '../passes/composite-pass.ts'
import type { EngineContext, FrameTargets } from './engine-context.ts'
import type { RenderTarget } from './frame-types.ts'

export interface LayerOnTop {
  layer: RenderTarget
  opacity: number
  mode: BlendMode
  /** The caller needs the layer's picture again. */
  isKept?: boolean
}

/**
 * Draws a layer over everything below it and returns the result in place of `below`. Only the pixels that the layer
 * covers are touched. Both targets are used up, except a layer that is kept.
 */
export function drawOver(
  engine: EngineContext,
  own: FrameTargets,
  below: RenderTarget,
  { layer, opacity, mode, isKept = false }: LayerOnTop,
): RenderTarget {
  const { pass } = engine
  const region = layer.drawn
  if (!region || opacity <= 0) {
    if (!isKept) own.release(layer)
    return below
  }
  // Over nothing, every mode but dissolve shows the layer as it is.
  if (!below.drawn && opacity >= 1 && mode !== 'dissolve' && !isKept) return own.replace(below, layer)
  let result = below
  if (containsPixels(region, below.drawn)) {
    result = own.next()
    runComposite(pass, { layer, backdrop: below.texture, output: result, opacity, mode, region })
    own.release(below)
  } else {
    const copy = own.next()
    const backdrop = copy.copyRegion(below, region)
    runComposite(pass, { layer, backdrop, output: below, opacity, mode, region })
    own.release(copy)
  }
  if (!isKept) own.release(layer)
  return result
}
