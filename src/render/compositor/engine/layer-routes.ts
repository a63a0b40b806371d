import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { CameraView } from '../../../document/geometry/geometry-types.ts'
import type { Composition, MotionBlurSettings } from '../../../document/records/document-types.ts'
import { type EngineContext, withTargets } from './engine-context.ts'
import type { RenderTarget } from './frame-types.ts'
import type { LayerJob, LayerState } from './layer-job.ts'
import { rasterize } from './layer-rasterizing.ts'
import { hasEffectWith } from './effect-lists.ts'

/** The motion blur that holds for a composition: its own, or that of the layer which shows it. */
export function blurSettings({ scope }: EngineContext, comp: Composition): MotionBlurSettings {
  return scope.blurOverride ?? comp.motionBlur
}

export function isMotionBlurred({ layer, spliced }: LayerState): boolean {
  return layer.motionBlur || spliced?.hasMotionBlur === true
}

/** The settings under which the layer is blurred, or null when it isn't. */
export function layerBlur(engine: EngineContext, { state, comp }: LayerJob): MotionBlurSettings | null {
  const settings = blurSettings(engine, comp)
  return settings.enabled && isMotionBlurred(state) ? settings : null
}

export interface LayerRoute {
  draw: () => Steps<RenderTarget | null>
  /** Drawn through a camera, so that nothing flat may be drawn over it. */
  isProjected: boolean
  /** Nothing but the layer's own content. */
  isPlainContent: boolean
}

/** The simplest way that shows a layer with its effects right. */
export function routeOf(engine: EngineContext, job: LayerJob, camera: () => CameraView): LayerRoute {
  const { motionBlur, timeEffects, projection, padding } = engine.parts
  const { state } = job
  const blur = layerBlur(engine, job)
  const hasTimeEffect = hasEffectWith(state.effects, 'timeEffect')
  const sweep = blur && state.world ? motionBlur.sweep3D(job, blur) : null
  const plan = state.world ? projection.planOf(job, camera) : null
  const isProjected = Boolean(sweep ?? plan)
  const by = (draw: LayerRoute['draw']): LayerRoute => ({ draw, isProjected, isPlainContent: false })
  if (sweep && !hasTimeEffect) return by(() => motionBlur.renderSweep3D(job, sweep))
  if (hasTimeEffect) return by(() => timeEffects.render(job, blur, camera))
  if (plan) return by(() => projection.render(job, plan))
  if (blur && motionBlur.matters(job, blur)) return by(() => motionBlur.render(job))
  if (hasEffectWith(state.effects, 'padded')) return by(() => padding.render(job))
  return { ...by(() => drawPlainLayer(engine, job)), isPlainContent: state.effects.length === 0 }
}

/** The layer's content with its effects, drawn once and flat. */
export function drawPlainLayer(engine: EngineContext, job: LayerJob): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const raster = own.take(yield* rasterize(engine, job))
    if (!raster || job.state.effects.length === 0) return raster
    return own.replace(raster, yield* engine.parts.effects.run(raster, job))
  })
}
