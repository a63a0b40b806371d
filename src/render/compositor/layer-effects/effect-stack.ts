import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedEffect } from '../../../document/evaluation/frame-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { bufferMatrix, inverseForPass } from '../engine/buffer-space.ts'
import { type EngineContext, type FrameTargets, within, withTargets } from '../engine/engine-context.ts'
import type { EffectRunOptions, EffectStack, PaddedArrayPlan } from '../engine/engine-parts.ts'
import type { RenderTarget } from '../engine/frame-types.ts'
import type { LayerJob } from '../engine/layer-job.ts'
import { effectSpaceMatrix } from '../engine/layer-space.ts'
import { effectInWorkingSpace } from '../engine/working-colors.ts'
import { touchedPixels } from '../gpu/pixel-rect.ts'
import { runCrop } from '../passes/copy-passes.ts'
import { type Bounds, boundsOfRect, rectOfBounds } from '../../../document/geometry/bounds.ts'
import type { SourceWindow } from './effect-job.ts'
import { renderEffectSource } from './effect-source.ts'
import { areaBefore } from './needed-area.ts'
import { drawingOf } from './special-effects.ts'

export function createEffectStack(engine: EngineContext): EffectStack {
  return {
    run: (input, job, options) => runEffects(engine, input, job, options),
    renderSource: (job, effectIndex) => renderEffectSource(engine, job, effectIndex),
  }
}

function runEffects(
  engine: EngineContext,
  input: RenderTarget,
  job: LayerJob,
  { array: plan, visible }: EffectRunOptions = {},
): Steps<RenderTarget> {
  return withTargets(engine, function* (own) {
    const neededRects = visible ? neededInputs(engine, job, visible) : []
    const stack = new StackRun(engine, own, input, { ...job, neededRects })
    const count = job.state.effects.length
    if (!plan) {
      yield* stack.run(0, count)
      return stack.current
    }
    yield* stack.run(0, plan.effectIndex)
    const sourceWindow = sourceWindowOf(engine, job, plan)
    yield* within(engine, { padOffset: plan.outputPad }, () => stack.run(plan.effectIndex, count, sourceWindow))
    return stack.current
  })
}

/** Taken while the buffer still shows the source's place. */
function sourceWindowOf(engine: EngineContext, job: LayerJob, { sourcePad, outputPad }: PaddedArrayPlan): SourceWindow {
  const inverse = inverseForPass(bufferMatrix(engine.scope, effectSpaceMatrix(job)))
  const shift: Vec2 = { x: outputPad.x - sourcePad.x, y: outputPad.y - sourcePad.y }
  return { origin: { x: inverse[4], y: inverse[5] }, shift }
}

/** For each effect, where its input is needed when its result is visible within a rectangle. */
function neededInputs(engine: EngineContext, job: LayerJob, visible: Rect): (Rect | null | undefined)[] {
  const { scope } = engine
  const space = { matrix: bufferMatrix(scope, effectSpaceMatrix(job)), scale: scope.resScale }
  let area: Bounds | null = boundsOfRect(visible)
  const rects = job.state.effects.toReversed().map((effect) => {
    area = area && areaBefore(effect, area, space)
    return area ? touchedPixels(rectOfBounds(area), scope.width, scope.height) : undefined
  })
  return rects.toReversed()
}

interface StackJob extends LayerJob {
  readonly neededRects: readonly (Rect | null | undefined)[]
}

class StackRun {
  current: RenderTarget
  readonly #engine: EngineContext
  readonly #own: FrameTargets
  readonly #layerPicture: RenderTarget
  readonly #job: StackJob

  constructor(engine: EngineContext, own: FrameTargets, layerPicture: RenderTarget, job: StackJob) {
    this.#engine = engine
    this.#own = own
    this.#layerPicture = layerPicture
    this.#job = job
    this.current = layerPicture
  }

  /** The effects from one index up to another. The source window is that of the first. */
  *run(from: number, to: number, sourceWindow: SourceWindow | null = null): Steps<void> {
    for (let index = from; index < to; index++) {
      const effect = this.#job.state.effects[index]!
      const draw = drawingOf(effect)
      if (!draw) continue
      yield
      const moved = index === from ? sourceWindow : null
      let output = yield* draw(this.#engine, {
        effect: this.#inWorkingColors(effect),
        index,
        input: this.current,
        layerPicture: this.#layerPicture,
        job: this.#job,
        sourceWindow: moved,
        neededRect: this.#job.neededRects[index],
      })
      // An effect that changes nothing leaves the picture where it was drawn.
      if (!output && moved) output = this.#movedToPlace(moved)
      if (output && output !== this.current) this.current = this.#own.replace(this.current, output)
    }
  }

  #movedToPlace({ shift }: SourceWindow): RenderTarget {
    const output = this.#own.next()
    runCrop(this.#engine.pass, this.current, output, -shift.x, -shift.y)
    return output
  }

  #inWorkingColors(effect: EvaluatedEffect): EvaluatedEffect {
    const { frame, parts } = this.#engine
    return frame.isColorManaged ? effectInWorkingSpace(effect, (color) => parts.color.toWorking(color)) : effect
  }
}
