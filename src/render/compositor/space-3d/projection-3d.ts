import type { Steps } from '../../../base/cooperative-tasks.ts'
import { IDENTITY_AFFINE } from '../../../document/geometry/affine-2d.ts'
import {
  boundsOfRect,
  growBounds,
  intersectBounds,
  moveBounds,
  rectOfBounds,
} from '../../../document/geometry/bounds.ts'
import { layerPlaneHomography, nearPlanePixelSize } from '../../../document/geometry/camera-projection.ts'
import { affine2DToMat3, invertMat3, multiplyMat3 } from '../../../document/geometry/matrix-math.ts'
import { compCameraWithDof } from '../../../document/layers/depth-of-field.ts'
import { contentSamplePoints, homographyMatchesAffine } from '../../../document/layers/layer-planes.ts'
import type { CameraView, Mat3 } from '../../../document/records/geometry-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { allPixels, touchedPixels } from '../../gpu/pixel-rect.ts'
import type { OwnedTargets } from '../../gpu/scratch-targets.ts'
import { bufferMatrix } from '../engine/buffer-space.ts'
import { type EngineContext, withTargets } from '../engine/engine-context.ts'
import type { Projection3D, ProjectionPlan } from '../engine/engine-parts.ts'
import { padGeometry } from '../layer-effects/pad-geometry.ts'
import { meanOfSamples } from '../layer-effects/sample-mean.ts'
import { runCrop } from '../passes/copy-passes.ts'
import { depthOfFieldAperture } from '../passes/depth-of-field-pass.ts'
import { type Drawing, runDrawing } from '../passes/drawing.ts'
import { projectedDrawing } from '../passes/project-3d-pass.ts'
import { drawFlat, type FlatPicture, type LayerView, outputToFlat } from './flat-picture.ts'
import { type LensBlur, largestRadius, lensBlurOf, lensReach, lensUniforms, type WeightRange } from './lens-blur.ts'
import { type ProjectedArea, projectedArea } from './projected-area.ts'

type Plan = ProjectionPlan & LayerView

/** Layers in space: drawn flat, then warped into the view of the camera, and blurred where they are out of focus. */
export function createProjection3D(engine: EngineContext): Projection3D {
  return {
    cameraAt: compCameraWithDof,
    planOf: (job, camera) => planOf(engine, job, camera),
    render: (job, plan) => renderProjected(engine, job, plan as Plan),
    content: (own, job, plan) => projectedContent(engine, own, job, plan as Plan),
    renderMean: (job, plans) => renderMean(engine, job, plans as readonly Plan[]),
  }
}

function planOf(engine: EngineContext, job: LayerJob, cameraOf: () => CameraView): Plan | null {
  const { state, comp } = job
  if (!state.world || engine.scope.groupMatrix) return null
  const camera = cameraOf()
  const homography = layerPlaneHomography(state.world, camera)
  const content = engine.parts.padding.localContentRect(state, comp)
  const plan = { camera: withoutUnusedLens(job, camera), homography, content }
  const isFlat = homographyMatchesAffine(homography, state.matrix, contentSamplePoints(content))
  return isFlat && !isOutOfFocus(engine, job, plan) ? null : plan
}

/** An adjustment layer only lends its outline, which stays sharp. */
function withoutUnusedLens({ state }: LayerJob, camera: CameraView): CameraView {
  if (!camera.dof || !state.layer.adjustment) return camera
  const { dof: _dof, ...sharp } = camera
  return sharp
}

function isOutOfFocus({ scope }: EngineContext, { comp }: LayerJob, { camera, homography, content }: Plan): boolean {
  const lens = lensBlurOf(camera, scope.resScale, comp.width)
  if (!lens) return false
  return contentSamplePoints(content).some(({ x, y }) => {
    const depth = homography[2] * x + homography[5] * y + homography[8]
    return depth > nearPlanePixelSize(camera) && largestRadius(lens, { min: 1 / depth, max: 1 / depth }) > 0
  })
}

function renderProjected(engine: EngineContext, job: LayerJob, plan: Plan): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const content = yield* projectedContent(engine, own, job, plan)
    if (!content || !('source' in content)) return content
    const output = own.next()
    runDrawing(engine.pass, output, content)
    return output
  })
}

function* projectedContent(
  engine: EngineContext,
  own: OwnedTargets,
  job: LayerJob,
  plan: Plan,
): Steps<Drawing | RenderTarget | null> {
  const flat = yield* drawFlat(engine, job, [plan])
  if (!flat) return null
  own.take(flat.target)
  return yield* projectFlat(engine, own, job, flat, plan)
}

function renderMean(engine: EngineContext, job: LayerJob, plans: readonly Plan[]): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const flat = yield* drawFlat(engine, job, plans)
    if (!flat) return null
    own.take(flat.target)
    const mean = yield* meanOfSamples(engine, plans.length, (index, sampleOwn) =>
      projectFlat(engine, sampleOwn, job, flat, plans[index]!),
    )
    return own.take(mean)
  })
}

/** A flat picture on its way into the view of the camera. */
interface Warp {
  flat: FlatPicture
  /** From output to flat pixels. */
  toFlat: Mat3
  /** Of the homography, at the near plane. */
  weightLimit: number
  /** Where the picture comes to lie, in output pixels. */
  seen: ProjectedArea
}

/** Not drawn yet when all is in focus. */
function* projectFlat(
  engine: EngineContext,
  own: OwnedTargets,
  { comp }: LayerJob,
  flat: FlatPicture,
  { camera, homography }: Plan,
): Steps<Drawing | RenderTarget | null> {
  const { scope } = engine
  const { target, matrix, isEndless } = flat
  const weightLimit = 1 / nearPlanePixelSize(camera)
  const toFlat = outputToFlat(bufferMatrix(scope, IDENTITY_AFFINE), homography, matrix)
  const toOutput = toFlat && invertMat3(toFlat)
  if (!toOutput || !target.drawn) return null
  // The weights of the way back are the reciprocals.
  const seen = projectedArea(toOutput, boundsOfRect(target.drawn), { min: 1 / weightLimit, max: Infinity })
  if (!seen) return null
  const warp: Warp = { flat, toFlat, weightLimit, seen }
  const lens = lensBlurOf(camera, scope.resScale, comp.width)
  const radius = lens ? largestRadius(lens, reciprocal(seen.weights)) : 0
  if (lens && radius > 0) return own.take(yield* projectBlurred(engine, warp, lens, radius))
  yield
  const { width, height } = scope
  const region = isEndless ? allPixels(scope) : touchedPixels(rectOfBounds(seen.bounds), width, height, 1)
  return region && projectedDrawing(flat, toFlat, region, weightLimit)
}

const reciprocal = ({ min, max }: WeightRange): WeightRange => ({ min: 1 / max, max: 1 / min })

/** In a buffer that also holds what the blur carries into the frame from outside. */
function projectBlurred(engine: EngineContext, warp: Warp, lens: LensBlur, radius: number): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const { scope, pass } = engine
    const reach = lensReach(lens, radius)
    const frame = { minX: 0, minY: 0, maxX: scope.width, maxY: scope.height }
    const area = intersectBounds(warp.seen.bounds, growBounds(frame, reach.x, reach.y))
    if (!area) return null
    const { left, top, width, height } = padGeometry(area, scope, engine.maxTextureSide)
    const region = touchedPixels(rectOfBounds(moveBounds(area, left, top)), width, height, 1)
    const toFlat = multiplyMat3(warp.toFlat, affine2DToMat3([1, 0, 0, 1, -left, -top]))
    const projected = own.acquire(width, height)
    runDrawing(pass, projected, projectedDrawing({ ...warp.flat, isEndless: false }, toFlat, region, warp.weightLimit))
    const job = { input: projected, uniforms: lensUniforms(lens, toFlat, warp.weightLimit), reach }
    const blurred = yield* engine.parts.renderers.lensBlur.render({
      ...job,
      aperture: depthOfFieldAperture(lens.blades),
    })
    const picture = own.take(blurred) ?? projected
    if (width === scope.width && height === scope.height) return picture
    const cropped = own.next()
    runCrop(pass, picture, cropped, left, top)
    return cropped
  })
}
