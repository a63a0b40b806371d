import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition, EffectPass } from '../../../document/effects/effect-types.ts'
import { actsAsAdjustmentLayer } from '../../../document/records/value-predicates.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { bufferMatrix, footprintOf } from '../engine/buffer-space.ts'
import type { EngineContext } from '../engine/engine-context.ts'
import type { RenderTarget } from '../engine/frame-types.ts'
import { effectSpaceMatrix } from '../engine/layer-space.ts'
import { intersectPixels, touchedPixels } from '../gpu/pixel-rect.ts'
import { boundsOfRect, containsBounds, moveBounds, rectOfBounds } from '../../../document/geometry/bounds.ts'
import { localContentRect, effectRect } from './content-rect.ts'
import { DISTORTED_BOUNDS } from './distorted-bounds.ts'
import { boundsAfterEffect, isClipped } from './effect-bounds.ts'
import type { EffectJob } from './effect-job.ts'
import { hasReach } from './effect-reach.ts'

/** For smoothed edges, and for blurs that never are narrower than a pixel. */
const MARGIN = 2
const NOTHING: Rect = { x: 0, y: 0, w: 0, h: 0 }

/**
 * The pixels that an effect can change, so that its passes needn't draw the whole buffer. Undefined when that isn't
 * known, null when there are none.
 */
export function effectRegion(
  engine: EngineContext,
  effectJob: EffectJob,
  definition: EffectDefinition,
): Rect | null | undefined {
  const { scope } = engine
  const { effect, input, job, sourceWindow } = effectJob
  if (isClippedToContent(effectJob, definition)) {
    // Several passes may hand each other numbers instead of pictures.
    return definition.passes.length === 1 ? contentFootprint(engine, effectJob) : undefined
  }
  if (isShownLater(effectJob)) return undefined
  const { effectId } = effect
  if (effectId !== 'transform-fx' && !hasReach(effectId) && !DISTORTED_BOUNDS.has(effectId)) return undefined
  const { x, y } = sourceWindow?.shift ?? { x: 0, y: 0 }
  const matrix = bufferMatrix(scope, effectSpaceMatrix(job))
  const before = moveBounds(boundsOfRect(input.drawn ?? NOTHING), x, y)
  const visible = { minX: 0, minY: 0, maxX: scope.width, maxY: scope.height }
  const { center: contentCenter, size: contentSize } = effectRect(engine, job.state, job.comp)
  const space = { matrix, scale: scope.resScale, content: before, contentSize, contentCenter, visible }
  const after = boundsAfterEffect(before, effect, space)
  // Some effects fill the frame even when nothing of the layer lies there.
  if (!input.drawn && !containsBounds(after, visible)) return null
  return touchedPixels(rectOfBounds(after), scope.width, scope.height, MARGIN)
}

/** Whether a later effect makes transparent pixels visible. Their colours then count, wherever they are. */
function isShownLater({ index, job }: EffectJob): boolean {
  return job.state.effects
    .slice(index + 1)
    .some(({ effectId, params }) =>
      EffectRegistry.get(effectId)?.passes.some((pass) => pass.showsHiddenColor?.(params)),
    )
}

/** The pixels that one pass has to draw; `region` is that of the whole effect. */
export function passRegion(
  { width, height }: { width: number; height: number },
  effectJob: EffectJob,
  pass: EffectPass,
  current: RenderTarget,
  region: Rect | null | undefined,
): Rect | null {
  const { effect, neededRect, sourceWindow } = effectJob
  const staysWithin = !sourceWindow && pass.staysWithin?.(effect.params) && !isShownLater(effectJob)
  const drawn = staysWithin ? current.drawn : region
  if (drawn === undefined) return { x: 0, y: 0, w: width, h: height }
  return neededRect === undefined ? drawn : intersectPixels(drawn, neededRect)
}

/** Effects of adjustment layers fill the frame. */
export function isClippedToContent({ effect, job }: EffectJob, { clipToContent }: EffectDefinition): boolean {
  return !actsAsAdjustmentLayer(job.state.layer) && isClipped(clipToContent, effect.params)
}

export function contentFootprint(engine: EngineContext, { job: { state, comp } }: EffectJob): Rect | null {
  const { center, size } = localContentRect(engine, state, comp)
  return footprintOf(engine.scope, bufferMatrix(engine.scope, state.matrix), {
    center,
    width: size.x,
    height: size.y,
  })
}
