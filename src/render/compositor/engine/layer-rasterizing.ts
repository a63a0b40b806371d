import type { Steps } from '../../../base/cooperative-tasks.ts'
import { shownAssetId } from '../../../document/layers/layer-state.ts'
import type { LayerType } from '../../../document/records/layer-types.ts'
import { isShapeLike } from '../../../document/records/value-predicates.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { LentPicture } from '../../gpu/lent-picture.ts'
import type { OcioTransform } from '../color/ocio-gpu-processor.ts'
import { type Drawing, runDrawing } from '../passes/drawing.ts'
import { isUpright, bufferMatrix } from './buffer-space.ts'
import { type EngineContext, type FrameTargets, withTargets } from './engine-context.ts'
import { isDegenerate } from './layer-space.ts'
import { imageLayerDrawing, textLayerDrawing, videoLayerDrawing } from './media-layers.ts'
import { precompLayerContent } from './precomp-layers.ts'
import { shapeLayerDrawing, solidLayerDrawing } from './shape-layers.ts'
import { convertPicture } from './working-colors.ts'

const DRAWINGS: ReadonlyMap<LayerType, (engine: EngineContext, job: LayerJob) => Drawing | null> = new Map([
  ['shape', shapeLayerDrawing],
  ['connector', shapeLayerDrawing],
  ['convexHull', shapeLayerDrawing],
  ['solid', solidLayerDrawing],
  ['text', textLayerDrawing],
  ['image', imageLayerDrawing],
  ['video', videoLayerDrawing],
] as const)
const RECTANGLES: ReadonlySet<LayerType> = new Set(['solid', 'image', 'video'])

/**
 * A layer's own content before its effects, in the buffer and the working colours of the frame. Transparent when none of
 * it can be seen; null when the layer has no content. With `reader`, which then may hold a copy, the picture may be lent.
 */
export function rasterize(
  engine: EngineContext,
  job: LayerJob,
  reader: FrameTargets | null = null,
): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const content = yield* layerContent(engine, own, job)
    if (!content || !('source' in content)) return content
    const { picture: source, region } = content
    if (!reader || !source || !region || !engine.takesShortcuts) return drawAlone(engine, own, content)
    const { width, height } = engine.scope
    const draw = () => drawOn(engine, reader.acquire(width, height), content)
    return new LentPicture({ source, region, buffer: { width, height }, draw })
  })
}

function drawAlone(engine: EngineContext, own: FrameTargets, drawing: Drawing): RenderTarget {
  return drawOn(engine, own.next(), drawing)
}

function drawOn(engine: EngineContext, target: RenderTarget, drawing: Drawing): RenderTarget {
  runDrawing(engine.pass, target, drawing)
  return target
}

/**
 * A layer's own content, drawn or ready to be drawn. Its textures and targets belong to `own`. Everything that needs
 * more than one pass comes drawn.
 */
export function* layerContent(
  engine: EngineContext,
  own: FrameTargets,
  job: LayerJob,
): Steps<Drawing | RenderTarget | null> {
  const { state } = job
  const { layer } = state
  if (isDegenerate(state.matrix)) {
    return hasParticles(job) ? own.take(yield* engine.parts.particles.render(null, job)) : null
  }
  if (layer.type === 'precomp') return yield* precompLayerContent(engine, own, job)
  const drawing = DRAWINGS.get(layer.type)?.(engine, job) ?? null
  const transform = drawing && inputTransform(engine, job, drawing)
  const withParticles = isShapeLike(layer) && hasParticles(job)
  if (!transform && !withParticles) return drawing
  let raster = drawing && drawAlone(engine, own, drawing)
  if (raster && transform) raster = convertPicture(engine, own, raster, transform)
  return withParticles ? own.replace(raster, yield* engine.parts.particles.render(raster, job)) : raster
}

/** The layer's own content, if it may be an opaque rectangle along the sides of the buffer. */
export function uprightDrawing(engine: EngineContext, job: LayerJob): Drawing | null {
  const { layer, matrix, values } = job.state
  const isRectangle = values.type === 'shape' ? values.kind === 'rectangle' : RECTANGLES.has(layer.type)
  if (!isRectangle || isDegenerate(matrix) || !isUpright(bufferMatrix(engine.scope, matrix))) return null
  return DRAWINGS.get(layer.type)!(engine, job)
}

function hasParticles({ state }: LayerJob): boolean {
  return state.effects.some(({ effectId }) => effectId === 'particle-emitter')
}

/** Plain shapes have converted their colours, and adjustment layers only lend their alpha. */
function inputTransform({ parts }: EngineContext, { state }: LayerJob, { inputs }: Drawing): OcioTransform | null {
  const { layer, values } = state
  if (!parts.color.active || inputs.length === 0 || layer.adjustment) return null
  const isMedia = layer.type === 'image' || layer.type === 'video'
  return parts.color.inputFor(isMedia ? shownAssetId(values) : undefined)
}
