import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { LayerType } from '../../../document/records/layer-types.ts'
import { isShapeLike } from '../../../document/records/value-predicates.ts'
import { type EngineContext, type FrameTargets, withTargets } from './engine-context.ts'
import type { RenderTarget } from './frame-types.ts'
import type { LayerJob } from './layer-job.ts'
import { isDegenerate } from './layer-space.ts'
import { drawImageLayer, drawTextLayer, drawVideoLayer } from './media-layers.ts'
import { drawPrecompLayer } from './precomp-layers.ts'
import { drawShapeLayer, drawSolidLayer } from './shape-layers.ts'

type LayerPainter = (engine: EngineContext, own: FrameTargets, job: LayerJob) => RenderTarget | null

const PAINTERS: ReadonlyMap<LayerType, LayerPainter> = new Map<LayerType, LayerPainter>([
  ['shape', drawShapeLayer],
  ['connector', drawShapeLayer],
  ['convexHull', drawShapeLayer],
  ['solid', drawSolidLayer],
  ['text', drawTextLayer],
  ['image', drawImageLayer],
  ['video', drawVideoLayer],
])

/** A layer's own content before its effects, in the buffer and the working colours of the frame. */
export function rasterize(engine: EngineContext, job: LayerJob): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const raster = yield* rasterizeSource(engine, own, job)
    return raster && convertToWorking(engine, own, raster, job)
  })
}

function* rasterizeSource(engine: EngineContext, own: FrameTargets, job: LayerJob): Steps<RenderTarget | null> {
  const { state } = job
  if (isDegenerate(state.matrix))
    return hasParticles(job) ? own.take(yield* engine.parts.particles.render(null, job)) : null
  if (state.layer.type === 'precomp') return yield* drawPrecompLayer(engine, own, job)
  const raster = PAINTERS.get(state.layer.type)?.(engine, own, job) ?? null
  if (!isShapeLike(state.layer) || !hasParticles(job)) return raster
  const withParticles = yield* engine.parts.particles.render(raster, job)
  return own.replace(raster, withParticles)
}

function hasParticles({ state }: LayerJob): boolean {
  return state.effects.some(({ effectId }) => effectId === 'particle-emitter')
}

/** Nested compositions are in the working space already, and adjustment layers only lend their alpha. */
function convertToWorking(engine: EngineContext, own: FrameTargets, raster: RenderTarget, { state }: LayerJob) {
  const { color } = engine.parts
  const { layer, values } = state
  if (!color.active || layer.type === 'precomp' || layer.adjustment) return raster
  const isMedia = layer.type === 'image' || layer.type === 'video'
  const transform = color.inputFor(isMedia ? String(values['assetId']) : undefined)
  if (!transform) return raster
  const converted = own.next()
  color.runInput(transform, raster.texture, converted, raster.drawn)
  return own.replace(raster, converted)
}
