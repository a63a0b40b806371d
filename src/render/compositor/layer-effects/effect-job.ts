import type { Steps } from '../../../base/cooperative-tasks.ts'
import { type Bounds, rectOfBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import type { FinishEffects } from '../engine/engine-parts.ts'

/** One effect on its way through a layer's stack. */
export interface EffectJob {
  /** With its colours as the frame's buffers hold them. */
  readonly effect: EvaluatedEffect
  /** Among the layer's effects. */
  readonly index: number
  readonly input: RenderTarget
  /** Before all effects. */
  readonly layerPicture: RenderTarget
  readonly job: LayerJob
  /** Set when the input was drawn at another place of the buffer than the output. */
  readonly sourceWindow: SourceWindow | null
  /** What will be looked at of the result. All else may be missing. */
  readonly shown: Bounds
  /** For the last effect, if anything follows that its last pass can do at once. */
  readonly finish: FinishEffects | null
}

export interface SourceWindow {
  /** The translation from the input's pixels to the layer's. */
  readonly origin: Vec2
  /** From the input's place in the buffer to the output's. */
  readonly shift: Vec2
}

/** The pixels of the result that will be looked at. */
export function shownPixels({ shown, input }: EffectJob): Rect | null {
  return touchedPixels(rectOfBounds(shown), input.width, input.height)
}

/** Draws one effect; null leaves the picture as it is. */
export type DrawEffect = (engine: EngineContext, effectJob: EffectJob) => Steps<RenderTarget | null>
