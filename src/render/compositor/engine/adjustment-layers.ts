import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { containsPixels, intersectPixels, unitePixels } from '../gpu/pixel-rect.ts'
import { runAdjustmentMix } from '../passes/composite-pass.ts'
import { runMatte } from '../passes/matte-pass.ts'
import { drawBackdropForEffects } from './backdrops.ts'
import { type EngineContext, type FrameTargets, withTargets } from './engine-context.ts'
import type { FrameJob } from './frame-job.ts'
import type { RenderTarget } from './frame-types.ts'
import type { LayerJob, LayerState } from './layer-job.ts'
import { layerBlur } from './layer-routes.ts'
import { rasterize } from './layer-rasterizing.ts'
import { hasAnimatedEffects } from './static-content.ts'
import { applyMatte, penMaskAlpha } from './track-mattes.ts'
import { hasEffect } from './effect-lists.ts'

/**
 * Applies an adjustment layer to the picture of everything below it, where the layer covers it. Returns what takes
 * the place of `below`, which may have been drawn on.
 */
export function applyAdjustment(
  engine: EngineContext,
  frameJob: FrameJob,
  state: LayerState,
  below: RenderTarget,
): Steps<RenderTarget> {
  const { comp, time } = frameJob.frame
  const masks = state.effects.filter(({ effectId }) => effectId === 'mask')
  const stencils = state.effects.filter(({ effectId }) => effectId === 'stencil')
  const rest = state.effects.filter(({ effectId }) => effectId !== 'mask' && effectId !== 'stencil')
  return withTargets(engine, function* (own) {
    if (rest.length === 0 || state.opacity <= 0) return below
    const masked: LayerJob = { state: { ...state, effects: masks }, comp, time }
    let coverage = own.take(yield* drawCoverage(engine, frameJob, masked))
    if (coverage && stencils.length > 0) {
      const stencilled = { state: { ...state, effects: stencils }, comp, time }
      coverage = own.replace(coverage, yield* engine.parts.effects.run(coverage, stencilled))
    }
    if (coverage) coverage = own.replace(coverage, yield* applyMatte(engine, frameJob, masked, coverage))
    if (!coverage?.drawn) return below
    const adjusting: LayerJob = { state: { ...state, effects: rest }, comp, time }
    const processed = own.take(yield* processBackdrop(engine, frameJob, adjusting, below, coverage.drawn))
    return processed === below ? below : mix(engine, own, { below, processed, coverage, state })
  })
}

/** Where the adjustment applies: the layer's own content, cut by its masks. */
function* drawCoverage(engine: EngineContext, { camera }: FrameJob, job: LayerJob): Steps<RenderTarget | null> {
  const { motionBlur, projection } = engine.parts
  const blur = layerBlur(engine, job)
  const sweep = blur && job.state.world ? motionBlur.sweep3D(job, blur) : null
  if (sweep) return yield* motionBlur.renderSweep3D(job, sweep)
  const plan = job.state.world ? projection.planOf(job, camera) : null
  if (plan) return yield* projection.render(job, plan)
  if (blur && motionBlur.transformSweeps(job, blur)) return yield* motionBlur.adjustmentCoverage(job)
  return yield* drawMaskedContent(engine, job)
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
  coverage: RenderTarget
  state: LayerState
}

function mix(engine: EngineContext, own: FrameTargets, { below, processed, coverage, state }: MixJob): RenderTarget {
  const region = intersectPixels(coverage.drawn, unitePixels(below.drawn, processed.drawn))
  if (!region) return below
  const job = { processed, coverage, opacity: state.opacity, mode: state.blendMode, region }
  if (containsPixels(region, below.drawn)) {
    const output = own.next()
    runAdjustmentMix(engine.pass, { ...job, original: below.texture, output })
    return output
  }
  const original = own.next().copyRegion(below, region)
  runAdjustmentMix(engine.pass, { ...job, original, output: below })
  return below
}
