import type { Steps } from '../../../base/cooperative-tasks.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { type Bounds, boundsOfRect, EVERYWHERE, rectOfBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { intersectPixels, touchedPixels } from '../../gpu/pixel-rect.ts'
import { bufferMatrix, inverseForPass } from '../engine/buffer-space.ts'
import { type EngineContext, type FrameTargets, within, withTargets } from '../engine/engine-context.ts'
import type { EffectRunOptions, EffectStack, FinishEffects, PaddedArrayPlan } from '../engine/engine-parts.ts'
import { effectSpaceMatrix } from '../engine/layer-space.ts'
import { convertPicture, effectWithColors } from '../engine/working-colors.ts'
import { runCrop } from '../passes/copy-passes.ts'
import { countForTable, drawByTable } from './channel-tables.ts'
import { effectPlace } from './content-rect.ts'
import type { EffectJob, SourceWindow } from './effect-job.ts'
import { areaBefore, passesInForce } from './effect-reach.ts'
import { renderEffectSource } from './effect-source.ts'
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
  { array: plan, visible, finish = null }: EffectRunOptions = {},
): Steps<RenderTarget> {
  return withTargets(engine, function* (own) {
    const stack = new StackRun(engine, own, input, { ...job, shown: shownResults(engine, job, visible), finish })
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

/** For each effect, what is looked at of its result. */
function shownResults(engine: EngineContext, job: LayerJob, visible: Rect | null | undefined): Bounds[] {
  let shown: Bounds = visible ? boundsOfRect(visible) : EVERYWHERE
  if (!visible || !engine.takesShortcuts) return job.state.effects.map(() => EVERYWHERE)
  const place = effectPlace(engine, job)
  const areas = job.state.effects.toReversed().map((effect) => {
    const area = shown
    shown = areaBefore(effect, shown, place)
    return area
  })
  return areas.toReversed()
}

interface StackJob extends LayerJob {
  readonly shown: readonly Bounds[]
  readonly finish: FinishEffects | null
}

class StackRun {
  current: RenderTarget
  /** Whether the current picture was taken there for an effect, from the working space of a colour-managed frame. */
  #isInDisplayColors = false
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
    const { effects } = this.#job.state
    for (let index = from; index < to; index++) {
      const moved = index === from ? sourceWindow : null
      const tabled = moved ? 0 : countForTable(this.#engine, effects.slice(index, to), this.current)
      if (tabled > 0) {
        const last = index + tabled - 1
        const output = yield* drawByTable(this.#engine, effects.slice(index, last + 1), this.#effectJob(last, null))
        this.current = this.#own.replace(this.current, output)
        index = last
        continue
      }
      const draw = drawingOf(effects[index]!)
      if (!draw) continue
      yield
      if (!isIdle(effects[index]!)) this.#takeTo(reckonsInDisplayColors(effects[index]!), index)
      let output = yield* draw(this.#engine, this.#effectJob(index, moved))
      // An effect that changes nothing leaves the picture where it was drawn.
      if (!output && moved) output = this.#movedToPlace(moved)
      if (output && output !== this.current) this.current = this.#own.replace(this.current, output)
    }
    this.#takeTo(false, to)
  }

  /** Neighbours that reckon with the same colours share a conversion. */
  #takeTo(isDisplay: boolean, index: number) {
    if (isDisplay === this.#isInDisplayColors) return
    const { displayColors } = this.#engine.parts.color
    if (!displayColors) return
    const transform = isDisplay ? displayColors.to : displayColors.from
    const { drawn, width, height } = this.current
    const shown = touchedPixels(rectOfBounds(this.#job.shown[index - 1] ?? EVERYWHERE), width, height)
    const region = intersectPixels(drawn, shown)
    this.current = convertPicture(this.#engine, this.#own, this.current, transform, region)
    this.#isInDisplayColors = isDisplay
  }

  #effectJob(index: number, sourceWindow: SourceWindow | null): EffectJob {
    return {
      effect: this.#withOwnColors(this.#job.state.effects[index]!),
      index,
      input: this.current,
      layerPicture: this.#layerPicture,
      job: this.#job,
      sourceWindow,
      shown: this.#job.shown[index]!,
      // What follows works in the frame's own colours.
      finish: index === this.#job.state.effects.length - 1 && !this.#isInDisplayColors ? this.#job.finish : null,
    }
  }

  #movedToPlace({ shift }: SourceWindow): RenderTarget {
    const output = this.#own.next()
    runCrop(this.#engine.pass, this.current, output, -shift.x, -shift.y)
    return output
  }

  /** As the picture that it gets has them. */
  #withOwnColors(effect: EvaluatedEffect): EvaluatedEffect {
    const { frame, parts } = this.#engine
    if (!frame.isColorManaged) return effect
    if (this.#isInDisplayColors) return effectWithColors(effect, parts.color.displayColors!.ofTyped)
    return effectWithColors(effect, (color) => parts.color.toWorking(color))
  }
}

/** Whether it has passes, and none of them would change anything: then no picture needs to be converted for it. */
function isIdle({ effectId, params }: EvaluatedEffect): boolean {
  const { passes = [] } = EffectRegistry.get(effectId) ?? {}
  return passes.length > 0 && passesInForce(passes, params).length === 0
}

function reckonsInDisplayColors({ effectId, params }: EvaluatedEffect): boolean {
  const { inDisplayColors = false } = EffectRegistry.get(effectId) ?? {}
  return typeof inDisplayColors === 'function' ? inDisplayColors(params) : inDisplayColors
}
