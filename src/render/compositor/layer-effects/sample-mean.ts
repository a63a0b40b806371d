import type { Steps } from '../../../base/cooperative-tasks.ts'
import { sumFormat } from '../../gpu/gpu-context.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { type EngineContext, type FrameTargets, withTargets } from '../engine/engine-context.ts'
import { addDrawing, type Drawing } from '../passes/drawing.ts'
import { pictureDrawing, runMergeStack } from '../passes/stack-passes.ts'

/** So many roundings to half floats stay below a step of eight bits. */
const MOST_HALF_FLOAT_SAMPLES = 16

/** Draws one sample, which `own` keeps until it has been added. Null adds nothing. */
type DrawSample = (index: number, own: FrameTargets) => Steps<Drawing | RenderTarget | null>

/**
 * The mean of several drawings of a layer. One that shows nothing counts as transparent, so that a layer which leaves
 * the frame while the shutter is open fades as it does everywhere else. Null when all of them show nothing.
 */
export function meanOfSamples(engine: EngineContext, count: number, draw: DrawSample): Steps<RenderTarget | null> {
  return sumOfSamples(
    engine,
    Array.from({ length: count }, () => 1 / count),
    draw,
  )
}

/** The same with a weight for each drawing. */
export function sumOfSamples(
  engine: EngineContext,
  weights: readonly number[],
  draw: DrawSample,
): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    const { width, height } = engine.scope
    const sum = own.acquire(
      width,
      height,
      sumFormat(engine.gl, engine.frame.isFloat || weights.length > MOST_HALF_FLOAT_SAMPLES),
    )
    for (const [index, weight] of weights.entries()) {
      yield
      yield* withTargets(engine, function* (sampleOwn) {
        const sample = yield* draw(index, sampleOwn)
        if (sample) addDrawing(engine.pass, sum, 'source' in sample ? sample : pictureDrawing(sample), weight)
        return null
      })
    }
    if (!sum.drawn) return null
    const mean = own.next()
    runMergeStack(engine.pass, sum, null, mean)
    return mean
  })
}
