import type { Steps } from '../../../base/cooperative-tasks.ts'
import { depthSortedStates } from '../../../document/geometry/draw-order-3d.ts'
import type { CameraView } from '../../../document/geometry/geometry-types.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { actsAsAdjustmentLayer } from '../../../document/records/value-predicates.ts'
import { runCrop } from '../passes/copy-passes.ts'
import { applyAdjustment } from './adjustment-layers.ts'
import { type EngineContext, type FrameTargets, within, withTargets } from './engine-context.ts'
import type { Compositing, DrawItem } from './engine-parts.ts'
import type { RenderTarget } from './frame-types.ts'
import { layerKey, type LayerFrame, type LayerJob, type LayerState } from './layer-job.ts'
import { layerContent } from './layer-rasterizing.ts'
import { type LayerRoute, routeOf } from './layer-routes.ts'
import { LayerStack } from './layer-stack.ts'
import { splicedFrameSteps } from './spliced-layers.ts'
import { drawTextSelection } from './text-selection-overlay.ts'
import { applyMatte } from './track-mattes.ts'
import type { FrameJob } from './frame-job.ts'

export function createCompositing(engine: EngineContext): Compositing {
  return {
    composite: (comp, time) => composite(engine, comp, time),
    compositeFrame: (frame) => compositeFrame(engine, frame),
  }
}

function* composite(engine: EngineContext, comp: Composition, time: number): Steps<RenderTarget> {
  const { depth, openCompositions: open } = engine.scope
  const frame = yield* splicedFrameSteps({ comp, time, depth, open, compositions: engine.frame.compositions })
  const overscan = engine.parts.padding.overscan(frame)
  return yield* overscan ? compositeWithRoom(engine, frame, overscan) : compositeFrame(engine, frame)
}

/** In a larger buffer, for adjustment effects that need what lies beyond the frame. */
function compositeWithRoom(
  engine: EngineContext,
  frame: LayerFrame,
  { left, top, right, bottom }: { left: number; top: number; right: number; bottom: number },
): Steps<RenderTarget> {
  const { width, height, padOffset } = engine.scope
  const larger = {
    width: width + left + right,
    height: height + top + bottom,
    padOffset: { x: (padOffset?.x ?? 0) + left, y: (padOffset?.y ?? 0) + top },
  }
  return withTargets(engine, function* (own) {
    const picture = own.take(yield* within(engine, larger, () => compositeFrame(engine, frame)))
    const cropped = own.next()
    runCrop(engine.pass, picture, cropped, left, top)
    return cropped
  })
}

function compositeFrame(engine: EngineContext, frame: LayerFrame): Steps<RenderTarget> {
  return within(engine, { compositeTime: frame.time }, () =>
    withTargets(engine, function* (own) {
      const camera = onDemand(() => engine.parts.projection.cameraAt(frame.comp, frame.time))
      const items = drawList(engine, frame, camera)
      const layers = [...new Set(items.map(({ state }) => state))]
      const states = new Map(frame.layers.map((state) => [layerKey(state, state.layer.id), state]))
      const frameJob: FrameJob = { frame: { ...frame, layers }, states, camera }
      const pieces = new PieceKeeper(items)
      const stack = new LayerStack(engine, own)
      for (const item of items) {
        yield
        if (item.state.isMatteSource) continue
        if (!actsAsAdjustmentLayer(item.state.layer)) yield* addLayer(engine, own, { frameJob, item, stack, pieces })
        else stack.replace(yield* applyAdjustment(engine, frameJob, item.state, stack.flatten()))
      }
      return stack.flatten()
    }),
  )
}

function onDemand<Value extends object>(make: () => Value): () => Value {
  let value: Value | null = null
  return () => (value ??= make())
}

/** From the bottom up; layers in space by their distance, and in pieces where they cut through each other. */
function drawList(engine: EngineContext, frame: LayerFrame, camera: () => CameraView): readonly DrawItem[] {
  const pieces = engine.scope.groupMatrix ? null : engine.parts.depthCuts.drawList(frame, camera)
  if (pieces) return pieces
  const contentCenter = (state: LayerState) => engine.parts.padding.localContentRect(state, frame.comp).center
  return depthSortedStates(frame.layers, camera, contentCenter).map((state) => ({ state, cuts: [] }))
}

/** Keeps the picture of a layer that is drawn in several pieces until the last of them. */
class PieceKeeper {
  readonly #left = new Map<LayerState, number>()
  readonly #pictures = new Map<LayerState, RenderTarget | null>()

  constructor(items: readonly DrawItem[]) {
    for (const { state } of items) this.#left.set(state, (this.#left.get(state) ?? 0) + 1)
  }

  *pictureOf(state: LayerState, draw: () => Steps<RenderTarget | null>): Steps<RenderTarget | null> {
    const left = this.#left.get(state)! - 1
    this.#left.set(state, left)
    const known = this.#pictures.get(state)
    const picture = known === undefined ? yield* draw() : known
    if (left > 0) this.#pictures.set(state, picture)
    return picture
  }

  isNeededAgain(state: LayerState): boolean {
    return this.#left.get(state)! > 0
  }
}

interface ItemJob {
  frameJob: FrameJob
  item: DrawItem
  stack: LayerStack
  pieces: PieceKeeper
}

function* addLayer(engine: EngineContext, own: FrameTargets, job: ItemJob): Steps<void> {
  const { frameJob, item, stack, pieces } = job
  const { state, cuts } = item
  const { comp, time } = frameJob.frame
  const { opacity, blendMode: mode, layer } = state
  if (opacity <= 0) return
  const layerJob = { state, comp, time }
  const route = routeOf(engine, layerJob, frameJob.camera)
  if (route.isPlainContent && mode === 'normal' && !layer.matteLayerId && cuts.length === 0) {
    yield* addContent(engine, own, layerJob, stack)
    return
  }
  const draw = () => drawFinishedLayer(engine, frameJob, layerJob, route)
  const picture = own.take(yield* pieces.pictureOf(state, draw))
  if (!picture) return
  const isKept = pieces.isNeededAgain(state)
  if (cuts.length === 0) {
    stack.add({ picture, opacity, mode, isKept })
    return
  }
  const piece = own.take(yield* engine.parts.depthCuts.cut(picture, item, frameJob.camera()))
  if (piece && piece !== picture) stack.add({ picture: piece, opacity, mode })
  if (piece === picture) stack.add({ picture, opacity, mode, isKept })
  else if (!isKept) own.release(picture)
}

/** Draws a layer's content straight onto the others. */
function* addContent(engine: EngineContext, own: FrameTargets, job: LayerJob, stack: LayerStack): Steps<void> {
  const { opacity } = job.state
  const drawn = yield* withTargets(engine, function* (contentOwn) {
    const content = yield* layerContent(engine, contentOwn, job)
    if (!content || !('source' in content)) return content
    stack.addDrawing(content, opacity)
    return null
  })
  if (drawn) stack.add({ picture: own.take(drawn), opacity, mode: 'normal' })
}

/** With its effects and its matte, ready to be blended. */
function drawFinishedLayer(
  engine: EngineContext,
  frameJob: FrameJob,
  job: LayerJob,
  { draw, isProjected }: LayerRoute,
): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const picture = own.take(yield* draw())
    if (!picture) return null
    const matted = own.replace(picture, yield* applyMatte(engine, frameJob, job, picture))
    if (!matted || isProjected) return matted
    return own.replace(matted, yield* drawTextSelection(engine, matted, job))
  })
}
