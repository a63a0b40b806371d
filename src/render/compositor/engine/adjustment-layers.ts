import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { type LayerJob, type LayerState, withEffects } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { containsPixels, intersectPixels, unitePixels } from '../../gpu/pixel-rect.ts'
import { runAdjustmentMix } from '../passes/composite-pass.ts'
import { runMatte } from '../passes/matte-pass.ts'
import { drawBackdropForEffects } from './backdrops.ts'
import { hasEffect, shapesContent } from './effect-lists.ts'
import { type EngineContext, type FrameTargets, withTargets } from './engine-context.ts'
import type { FrameJob } from './frame-job.ts'
import { rasterize, uprightDrawing } from './layer-rasterizing.ts'
import { layerBlur, routeInFrame } from './layer-routes.ts'
import { hasAnimatedEffects } from './static-content.ts'
import { applyMatte, penMaskAlpha } from './track-mattes.ts'

/**
 * Applies an adjustment layer to the picture of everything below it, where the layer covers it. Returns what takes
 * the place of `below`, which may have been drawn on. That is right only within the needed pixels.
 */
export function applyAdjustment(
  engine: EngineContext,
  frameJob: FrameJob,
  state: LayerState,
  { below, needed }: { below: RenderTarget; needed: Rect },
): Steps<RenderTarget> {
  const { comp, time } = frameJob.frame
  const effects = state.effects.filter(({ effectId }) => effectId !== 'mask' && effectId !== 'stencil')
  return withTargets(engine, function* (own) {
    if (effects.length === 0) return below
    const coverage = yield* findCoverage(engine, own, frameJob, { state, comp, time }, needed)
    const area = intersectPixels(coverage.area, needed)
    if (!area) return below
    const adjusting: LayerJob = { state: { ...state, effects }, comp, time }
    const processed = own.take(yield* processBackdrop(engine, frameJob, adjusting, below, area))
    if (processed === below) return below
    const isWhole = !coverage.picture && state.opacity >= 1 && state.blendMode === 'normal'
    if (isWhole && containsPixels(area, needed)) return processed
    return mix(engine, own, { below, processed, coverage: coverage.picture, area, needed, state })
  })
}

/** Where an adjustment applies. Most cover a rectangle of whole pixels entirely, and need no picture. */
interface Coverage {
  area: Rect | null
  picture: RenderTarget | null
}

/** The layer's own content, as its path effects and text animators shape it, cut by its masks, stencils and matte. */
function* findCoverage(
  engine: EngineContext,
  own: FrameTargets,
  frameJob: FrameJob,
  job: LayerJob,
  needed: Rect,
): Steps<Coverage> {
  const { motionBlur, effects } = engine.parts
  const masked = withEffects(job, (effect) => effect.effectId === 'mask' || shapesContent(effect))
  const stencilled = withEffects(job, ({ effectId }) => effectId === 'stencil')
  const blur = layerBlur(engine, job)
  const route = job.state.world && routeInFrame(engine, masked, frameJob.camera)
  let picture: RenderTarget | null
  if (route?.isProjected) picture = yield* route.draw()
  else if (blur && motionBlur.transformSweeps(masked, blur)) picture = yield* motionBlur.adjustmentCoverage(masked)
  else {
    const isCut = masked.state.effects.length + stencilled.state.effects.length > 0 || job.state.layer.matteLayerId
    const drawing = isCut ? null : uprightDrawing(engine, masked)
    if (drawing?.opaque && containsPixels(drawing.opaque, intersectPixels(drawing.region, needed))) {
      return { area: drawing.opaque, picture: null }
    }
    picture = yield* drawMaskedContent(engine, masked)
  }
  own.take(picture)
  if (picture && stencilled.state.effects.length > 0)
    picture = own.replace(picture, yield* effects.run(picture, stencilled))
  if (picture) picture = own.replace(picture, yield* applyMatte(engine, frameJob, masked, picture))
  return { area: picture?.drawn ?? null, picture }
}

/** A layer's plain content, cut by the masks among its effects. */
export function drawMaskedContent(engine: EngineContext, job: LayerJob): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const content = own.take(yield* rasterize(engine, job))
    const masks = job.state.effects.filter(({ effectId }) => effectId === 'mask')
    const matte = content && penMaskAlpha(engine, job.state, masks)
    if (!content || !matte) return content
    const output = own.next()
    runMatte(engine.pass, { layer: content, matte, output })
    return output
  })
}

/** The picture below after the layer's effects, as far as it is visible; `below` itself when they change nothing. */
function processBackdrop(
  engine: EngineContext,
  frameJob: FrameJob,
  job: LayerJob,
  below: RenderTarget,
  visible: Rect,
): Steps<RenderTarget> {
  return withTargets(engine, function* (own) {
    const backdrop = own.take(yield* drawBackdropForEffects(engine, frameJob, job))
    // The effects of temporal blur have run on that backdrop already.
    if (hasEffect(job.state.effects, 'temporal-blur')) return backdrop ?? below
    const source = backdrop ?? below
    const blur = layerBlur(engine, job)
    const processed = yield* blur && hasAnimatedEffects(job.state.layer)
      ? engine.parts.motionBlur.runEffects(source, job, { visible })
      : engine.parts.effects.run(source, job, { visible })
    return processed === below ? below : own.replace(backdrop, processed)
  })
}

interface MixJob {
  below: RenderTarget
  processed: RenderTarget
  coverage: RenderTarget | null
  /** What is covered of the needed pixels. */
  area: Rect
  needed: Rect
  state: LayerState
}

function mix(
  engine: EngineContext,
  own: FrameTargets,
  { below, processed, coverage, area, needed, state }: MixJob,
): RenderTarget {
  const region = intersectPixels(area, unitePixels(below.drawn, processed.drawn))
  if (!region) return below
  const job = { processed, coverage, opacity: state.opacity, mode: state.blendMode, region }
  if (containsPixels(region, intersectPixels(below.drawn, needed))) {
    const output = own.next()
    runAdjustmentMix(engine.pass, { ...job, original: below.texture, output })
    return output
  }
  const original = own.next().copyRegion(below, region)
  runAdjustmentMix(engine.pass, { ...job, original, output: below })
  return below
}
