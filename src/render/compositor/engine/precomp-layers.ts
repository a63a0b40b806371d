import type { Steps } from '../../../base/cooperative-tasks.ts'
import { centerOffsetMatrix, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/geometry/geometry-types.ts'
import type { Composition, MotionBlurSettings } from '../../../document/records/document-types.ts'
import type { Drawing } from '../passes/drawing.ts'
import { pictureDrawing } from '../passes/stack-passes.ts'
import { texturedDrawing } from '../passes/textured-passes.ts'
import { baseUniforms, bufferMatrix, footprintOf, inverseForPass, scaledSize } from './buffer-space.ts'
import { type DrawScope, type EngineContext, type FrameTargets, within } from './engine-context.ts'
import type { RenderTarget } from './frame-types.ts'
import type { LayerJob } from './layer-job.ts'
import { childCompTime, MAX_NEST_DEPTH } from './spliced-layers.ts'

/**
 * The composition that a layer shows: drawn in the buffer itself when it is rasterised continuously, else as a picture
 * of its own, which `own` keeps until it has been drawn.
 */
export function* precompLayerContent(
  engine: EngineContext,
  own: FrameTargets,
  job: LayerJob,
): Steps<Drawing | RenderTarget | null> {
  const { state, comp, nestedPicture } = job
  const child = shownComposition(engine, job)
  if (!child) return null
  if (state.layer.continuousRaster) {
    const placed = centerOffsetMatrix(state.matrix, child.width, child.height)
    const groupMatrix = engine.scope.groupMatrix ? multiplyAffine2D(engine.scope.groupMatrix, placed) : placed
    const blurOverride = handedDownBlur(engine, job, child) ?? engine.scope.blurOverride
    const scope = { ...nestedScope(engine, job, child), groupMatrix, blurOverride }
    const time = nestedTime(job, child)
    return own.take(yield* within(engine, scope, () => engine.parts.compositing.composite(child, time)))
  }
  const nested = nestedPicture ?? own.take(yield* drawApart(engine, job, child))
  const placed = placeNested(engine, nested, child, { comp, matrix: state.matrix })
  return placed && placed === nestedPicture ? pictureDrawing(placed) : placed
}

/** For `nestedPicture`, when a layer is drawn several times. Null for layers that don't show such a picture. */
export function* drawNestedPicture(engine: EngineContext, job: LayerJob): Steps<RenderTarget | null> {
  const { layer } = job.state
  const child = layer.type === 'precomp' && !layer.continuousRaster ? shownComposition(engine, job) : null
  return child && (yield* drawApart(engine, job, child))
}

/** Null when it is missing, or open already. */
function shownComposition({ frame, scope }: EngineContext, { state }: LayerJob): Composition | null {
  const child = frame.compositions.get(String(state.values['compId']))
  return child && scope.depth < MAX_NEST_DEPTH && !scope.openCompositions.includes(child.id) ? child : null
}

function nestedScope({ scope }: EngineContext, { state }: LayerJob, child: Composition): Partial<DrawScope> {
  return {
    depth: scope.depth + 1,
    openCompositions: [...scope.openCompositions, child.id],
    path: `${scope.path}${state.spliced?.path ?? ''}${state.layer.id}/`,
    // Within a layer that is drawn flat, its own layers lie where they are.
    flatFrame: null,
  }
}

function drawApart(engine: EngineContext, job: LayerJob, child: Composition): Steps<RenderTarget> {
  const scope = {
    ...nestedScope(engine, job, child),
    ...scaledSize(child, engine.scope.resScale),
    padOffset: null,
    groupMatrix: null,
    blurOverride: handedDownBlur(engine, job, child),
  }
  return within(engine, scope, () => engine.parts.compositing.composite(child, nestedTime(job, child)))
}

function nestedTime({ state, comp, time, contentTime }: LayerJob, child: Composition): number {
  const { layer, values, spliced } = state
  const offset = typeof values['timeOffset'] === 'number' ? values['timeOffset'] : 0
  const asked = contentTime ?? time
  return childCompTime(layer, child, spliced?.comp ?? comp, offset, spliced ? spliced.remap(asked) : asked)
}

/** A layer with motion blur lends its settings to a composition that has none of its own. */
function handedDownBlur({ scope }: EngineContext, { state, comp }: LayerJob, child: Composition) {
  const settings: MotionBlurSettings = scope.blurOverride ?? comp.motionBlur
  return settings.enabled && state.layer.motionBlur && !child.motionBlur.enabled ? settings : null
}

function placeNested(
  engine: EngineContext,
  nested: RenderTarget,
  { width, height }: Composition,
  { comp, matrix }: { comp: Composition; matrix: Affine2D },
): Drawing | RenderTarget | null {
  const { drawn } = nested
  if (!drawn) return null
  const { scope } = engine
  const toBuffer = bufferMatrix(scope, matrix)
  if (isAligned(toBuffer, width, height, scope) && nested.width === scope.width && nested.height === scope.height) {
    return nested
  }
  const scale = { x: width / nested.width, y: height / nested.height }
  const covered = {
    center: { x: (drawn.x + drawn.w / 2) * scale.x - width / 2, y: (drawn.y + drawn.h / 2) * scale.y - height / 2 },
    width: drawn.w * scale.x,
    height: drawn.h * scale.y,
  }
  const region = footprintOf(scope, toBuffer, covered)
  if (!region) return null
  return texturedDrawing(nested.texture, baseUniforms(inverseForPass(toBuffer), width, height, comp), region)
}

/** Whether a composition that fills the buffer lands pixel on pixel. */
function isAligned(toBuffer: Affine2D, width: number, height: number, { resScale }: DrawScope): boolean {
  const expected: Affine2D = [resScale, 0, 0, resScale, (width * resScale) / 2, (height * resScale) / 2]
  return expected.every((value, index) => Math.abs(value - toBuffer[index]!) <= 1e-6 * Math.max(1, Math.abs(value)))
}
