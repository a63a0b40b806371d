import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Composition, MotionBlurSettings } from '../../../document/records/document-types.ts'
import type { CameraView } from '../../../document/records/geometry-types.ts'
import type { LayerJob, LayerState } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { LentPicture } from '../../gpu/lent-picture.ts'
import { readsAround } from '../layer-effects/effect-reach.ts'
import { hasEffectWith } from './effect-lists.ts'
import { type EngineContext, withTargets } from './engine-context.ts'
import type { LayerRoute } from './engine-parts.ts'
import { rasterize } from './layer-rasterizing.ts'

/** The motion blur that holds for a composition: its own, or that of the layer which shows it. */
export function blurSettings({ scope }: EngineContext, comp: Composition): MotionBlurSettings {
  return scope.blurOverride ?? comp.motionBlur
}

export function isMotionBlurred({ layer, spliced }: LayerState): boolean {
  return layer.motionBlur || spliced?.hasMotionBlur === true
}

/** The settings under which the layer is blurred, or null when it isn't. */
export function layerBlur(engine: EngineContext, { state, drawn }: LayerJob): MotionBlurSettings | null {
  const settings = blurSettings(engine, drawn)
  return settings.enabled && isMotionBlurred(state) ? settings : null
}

/** What a layer is drawn with; the uses of a layer differ in that. */
interface RouteRules {
  /** Null for no motion blur. */
  blur: MotionBlurSettings | null
  /** Null draws the layer flat. */
  camera: (() => CameraView) | null
  /** Whether echoes, frame drop and temporal blur are drawn, if the layer has any. */
  followsTime: boolean
  /** Whether a layer in space is blurred too. */
  blursInSpace?: boolean
  /** Keeps the middle of a blurred layer in the middle of the buffer. */
  isCentered?: boolean
}

/** The simplest way that shows a layer with its effects right. */
export function routeOf(engine: EngineContext, job: LayerJob, rules: RouteRules): LayerRoute {
  const { motionBlur, timeEffects, projection, padding } = engine.parts
  const { world, effects } = job.state
  const { blur, camera, blursInSpace = true } = rules
  const sweep = world && camera && blur && blursInSpace ? motionBlur.sweep3D(job, blur) : null
  const plan = world && camera ? projection.planOf(job, camera) : null
  const isProjected = Boolean(sweep ?? plan)
  const by = (kind: LayerRoute['kind'], draw: LayerRoute['draw']) => ({ kind, draw, isProjected, plan })
  if (camera && rules.followsTime && hasEffectWith(effects, 'timeEffect')) {
    // From these on, effects run on what was drawn at several times.
    const first = effects.findIndex(({ effectId }) => effectId === 'ghosts' || effectId === 'temporal-blur')
    const later = first < 0 ? [] : effects.slice(first)
    return by('timed', () => padding.inRoom(job, later, () => timeEffects.render(job, blur, camera)))
  }
  if (sweep) return by('swept', () => motionBlur.renderSweep3D(job, sweep))
  if (plan) {
    const content: LayerRoute['content'] = (own) => projection.content(own, job, plan)
    return { ...by('projected', () => projection.render(job, plan)), content }
  }
  if (blur && motionBlur.matters(job, blur)) return by('blurred', () => motionBlur.render(job, rules.isCentered))
  if (effects.some(readsAround)) return by('padded', () => padding.render(job))
  return by('plain', () => drawPlainLayer(engine, job))
}

/** For a layer that is seen itself. */
export function routeInFrame(engine: EngineContext, job: LayerJob, camera: () => CameraView): LayerRoute {
  return routeOf(engine, job, { blur: layerBlur(engine, job), camera, followsTime: true })
}

/** For one of several moments of a layer. */
export function momentRules(camera: RouteRules['camera']): RouteRules {
  return { blur: null, camera, followsTime: false }
}

/** Nothing but the layer's own content, which mostly is one pass. */
export function isPlainContent({ kind }: LayerRoute, { state }: LayerJob): boolean {
  return kind === 'plain' && state.effects.length === 0
}

/** The layer's content with its effects, drawn once and flat. */
export function drawPlainLayer(engine: EngineContext, job: LayerJob): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const hasEffects = job.state.effects.length > 0
    const raster = own.take(yield* rasterize(engine, job, hasEffects ? own : null))
    if (!raster || !hasEffects) return raster
    const result = own.replace(raster, yield* engine.parts.effects.run(raster, job))
    return result instanceof LentPicture ? result.copy() : result
  })
}
