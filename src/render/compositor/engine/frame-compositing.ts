import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { layerKey, type LayerFrame, type LayerJob, type LayerState } from '../../content/raster/layer-job.ts'
import type { RenderTarget, CompositePicture } from '../../gpu/gpu-types.ts'
import { LentPicture } from '../../gpu/lent-picture.ts'
import { allPixels, containsPixels } from '../../gpu/pixel-rect.ts'
import type { OwnedTargets } from '../../gpu/scratch-targets.ts'
import type { Drawing } from '../passes/drawing.ts'
import { applyAdjustment } from './adjustment-layers.ts'
import { croppedComposite } from './cropped-composite.ts'
import { type EngineContext, type FrameTargets, within, withTargets } from './engine-context.ts'
import type { Compositing, DrawItem, LayerRoute } from './engine-parts.ts'
import type { FrameJob } from './frame-job.ts'
import { layerContent } from './layer-rasterizing.ts'
import { routeInFrame, isPlainContent } from './layer-routes.ts'
import { LayerStack } from './layer-stack.ts'
import { imageOf } from './media-layers.ts'
import { type SeenItem, seenItems } from './seen-items.ts'
import { splicedFrameSteps } from './spliced-layers.ts'
import { drawOverGround } from './still-ground.ts'
import { drawTextSelection } from './text-selection-overlay.ts'
import { applyMatte } from './track-mattes.ts'

export function createCompositing(engine: EngineContext): Compositing {
  return {
    composite: (comp, time) =>
      withTargets(engine, function* (own) {
        return croppedComposite(engine, own, yield* composite(engine, own, { comp, time }, true))
      }),
    compositeAsDrawn: (own, comp, time) => composite(engine, own, { comp, time }, false),
    compositeFrame: (frame) =>
      withTargets(engine, function* (own) {
        return (yield* compositeFrame(engine, own, frame, { shown: allPixels(engine.scope), isStraight: true })).target
      }),
  }
}

function* composite(
  engine: EngineContext,
  own: OwnedTargets,
  { comp, time }: Pick<LayerFrame, 'comp' | 'time'>,
  isStraight: boolean,
): Steps<CompositePicture> {
  const { depth, openCompositions: open, width, height, padOffset } = engine.scope
  const frame = yield* splicedFrameSteps({ comp, time, depth, open, compositions: engine.frame.compositions })
  // Adjustment effects may need what lies beyond the frame.
  const room = engine.parts.padding.overscan(frame)
  const larger = room && {
    width: width + room.left + room.right,
    height: height + room.top + room.bottom,
    padOffset: { x: (padOffset?.x ?? 0) + room.left, y: (padOffset?.y ?? 0) + room.top },
  }
  const shown = { x: room?.left ?? 0, y: room?.top ?? 0, w: width, h: height }
  try {
    return yield* within(engine, larger ?? {}, () => compositeFrame(engine, own, frame, { shown, isStraight }))
  } finally {
    if (depth === 0) engine.parts.nested.releaseAll()
  }
}

function* compositeFrame(
  engine: EngineContext,
  keeper: OwnedTargets,
  frame: LayerFrame,
  { shown, isStraight }: { shown: Rect; isStraight: boolean },
): Steps<CompositePicture> {
  let isPremultiplied = false
  const target = yield* within(engine, { compositeTime: frame.time }, () =>
    withTargets(engine, function* (own) {
      const needsStraight = frame.layers.some(({ layer, blendMode }) => layer.adjustment || blendMode !== 'normal')
      const stack = new LayerStack(engine, own, isStraight || needsStraight)
      yield* addLayers(engine, own, stack, frame, shown)
      if (isStraight) return stack.flatten()
      const finished = stack.finish(shown)
      isPremultiplied = finished.isPremultiplied
      return finished.target
    }),
  )
  return { target: keeper.take(target), isPremultiplied, shown }
}

function* addLayers(engine: EngineContext, own: FrameTargets, stack: LayerStack, frame: LayerFrame, shown: Rect) {
  const camera = onDemand(() => engine.parts.projection.cameraAt(frame.comp, frame.time))
  const items = engine.parts.depthCuts.drawList(frame, camera)
  const layers = [...new Set(items.map(({ state }) => state))]
  const states = new Map(frame.layers.map((state) => [layerKey(state, state.layer.id), state]))
  const frameJob: FrameJob = { frame: { ...frame, layers }, states, camera }
  if (engine.frame.mode === 'export') yield* loadImages(engine, layers)
  const seen = seenItems(engine, frameJob, items, shown)
  const pieces = new PieceKeeper(seen.map(({ item }) => item))
  function* draw(part: readonly SeenItem[]): Steps<void> {
    for (const { item, needed, hidden } of part) {
      yield
      const { state } = item
      if (!state.layer.adjustment) yield* addLayer(engine, own, { frameJob, item, hidden, stack, pieces })
      else {
        const below = stack.look()
        const flatten = () => stack.flatten()
        const adjusted = yield* applyAdjustment(engine, frameJob, state, { below, flatten, needed })
        // Other modes only ever add to the alpha.
        if (!(adjusted instanceof LentPicture)) stack.replace(adjusted, state.blendMode !== 'normal')
      }
    }
  }
  yield* drawOverGround(engine, own, { frameJob, seen, stack, draw })
}

/** All at once; a render waits for them at the end of the step instead of drawing a frame that it can't use. */
function* loadImages(engine: EngineContext, layers: readonly LayerState[]): Steps<void> {
  for (const state of layers) if (state.layer.type === 'image' && state.opacity > 0) imageOf(engine, state)
  yield
}

function onDemand<Value extends object>(make: () => Value): () => Value {
  let value: Value | null = null
  return () => (value ??= make())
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
  hidden: Rect | null
  stack: LayerStack
  pieces: PieceKeeper
}

function* addLayer(engine: EngineContext, own: FrameTargets, job: ItemJob): Steps<void> {
  const { frameJob, item, stack, pieces } = job
  const { state, cuts } = item
  const { comp: drawn, time } = frameJob.frame
  const { opacity, blendMode: mode, layer } = state
  const isPlain = mode === 'normal' && !layer.matteLayerId && cuts.length === 0
  const layerJob = { state, drawn, time }
  const route = routeInFrame(engine, layerJob, frameJob.camera)
  const contentOf = isPlain && contentInOnePass(engine, layerJob, route)
  if (contentOf) {
    yield* addContent(engine, own, contentOf, job)
    return
  }
  const isSelected = engine.getTextSelection?.(layer.id)
  const kept = isPlain && !isSelected ? engine.parts.stills.keptDrawing(layerJob, route) : null
  if (kept && stack.stacksAtOnce(kept)) {
    if (!containsPixels(job.hidden, kept.region)) stack.addDrawing(kept, opacity)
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

type ContentOf = (own: FrameTargets) => Steps<Drawing | RenderTarget | null>

/** For layers that may be drawn straight onto the others. */
function contentInOnePass(engine: EngineContext, job: LayerJob, route: LayerRoute): ContentOf | null {
  const isPlain = isPlainContent(route, job)
  if (!isPlain && !route.content) return null
  // What takes more than that pass is worth keeping while nothing in it moves.
  const isWorthKeeping = !isPlain || job.state.layer.type === 'precomp'
  if (isWorthKeeping && engine.parts.stills.isStill(job, route)) return null
  return route.content ?? ((own) => layerContent(engine, own, job))
}

function* addContent(
  engine: EngineContext,
  own: FrameTargets,
  contentOf: ContentOf,
  { item, stack, hidden }: ItemJob,
): Steps<void> {
  const { opacity } = item.state
  const drawn = yield* withTargets(engine, function* (contentOwn) {
    const content = yield* contentOf(contentOwn)
    if (!content || !('source' in content)) return content
    if (!containsPixels(hidden, content.region)) stack.addDrawing(content, opacity)
    return null
  })
  if (drawn) stack.add({ picture: own.take(drawn), opacity, mode: 'normal' })
}

/** With its effects and its matte, ready to be blended. */
function drawFinishedLayer(
  engine: EngineContext,
  frameJob: FrameJob,
  job: LayerJob,
  route: LayerRoute,
): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const picture = own.take(yield* engine.parts.stills.draw(job, route))
    if (!picture) return null
    const matted = own.replace(picture, yield* applyMatte(engine, frameJob, job, picture))
    if (!matted || route.isProjected) return matted
    return own.replace(matted, yield* drawTextSelection(engine, matted, job))
  })
}
