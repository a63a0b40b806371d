import type { Steps } from '../../../base/cooperative-tasks.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import { AVERAGE_COLOR_EFFECT_ID } from '../../effects/catalogue/procedural-patterns.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { allPixels, intersectPixels } from '../../gpu/pixel-rect.ts'
import { readsLayers } from '../engine/effect-lists.ts'
import { type EngineContext, within, withTargets } from '../engine/engine-context.ts'
import { momentRules, routeOf } from '../engine/layer-routes.ts'
import { isStaticContent } from '../engine/static-content.ts'
import { alignedDrawing } from '../passes/textured-passes.ts'
import { steppedUp } from './pad-geometry.ts'
import { sumOfSamples } from './sample-mean.ts'
import { isNearly } from './shutter-sweeps.ts'

// Motion blur of a layer that only slides across or down, such as a title with a shadow. It is drawn with its effects
// at four places within a pixel; every sample lies whole pixels from between two of these.

/** Besides those that only change colours. */
const SLIDING_EFFECTS: ReadonlySet<string> = new Set([
  'mask',
  'fill',
  'gaussian-blur',
  'fast-box-blur',
  'directional-blur',
  'drop-shadow',
  'long-shadow',
  'cc-light-rays',
  'cc-light-sweep',
  'inner-shadow',
  'glow',
])
/** Of a matrix, for its move across and down. */
const SLOTS = [4, 5] as const
type Slot = (typeof SLOTS)[number]
const PLACES_IN_A_PIXEL = 4
/** With fewer samples, or closer ones, the steps between those places could be seen. */
const FEWEST_SAMPLES = 12
/** In buffer pixels. */
const SHORTEST_SLIDE = 4
const LONGEST_SLIDE = 256

/** Whether an effect's picture moves with its layer, pixel for pixel. */
export function slidesWithLayer(effect: EvaluatedEffect): boolean {
  const { effectId } = effect
  const isOfColors = EffectRegistry.get(effectId)?.category === 'Color' && effectId !== AVERAGE_COLOR_EFFECT_ID
  return (isOfColors || SLIDING_EFFECTS.has(effectId)) && !readsLayers(effect)
}

/** One drawing at one place in the sum. */
interface Stop {
  /** In parts of a pixel from the lowest place of any sample. */
  step: number
  weight: number
}

/** The mean of the samples; null when they don't only slide. */
export function slidingBlur(engine: EngineContext, samples: readonly LayerJob[]): Steps<RenderTarget | null> | null {
  const { scope, maxTextureSide } = engine
  const { state } = samples[0]!
  if (!engine.takesShortcuts) return null
  if (samples.length < FEWEST_SAMPLES || scope.groupMatrix || state.effects.length === 0) return null
  if (!state.effects.every(slidesWithLayer) || !isStaticContent(state)) return null
  const slot = SLOTS.find((moving) =>
    samples.every(({ state: { matrix } }) => isNearly(matrix.with(moving, 0), state.matrix.with(moving, 0), 1e-7)),
  )
  if (slot === undefined) return null
  const places = samples.map((sample) => sample.state.matrix[slot] * scope.resScale)
  const start = Math.min(...places)
  const way = Math.max(...places) - start
  const fits = Math.max(scope.width, scope.height) + steppedUp(way + 1) <= maxTextureSide
  if (way < SHORTEST_SLIDE || way > LONGEST_SLIDE || !fits) return null
  const stops = stopsOf(places.map((place) => place - start))
  return drawSlide(engine, samples[places.indexOf(start)]!, slot, stops, steppedUp(way + 1))
}

/** Those at the same place within a pixel follow each other. */
function stopsOf(distances: readonly number[]): Stop[] {
  const weights = new Map<number, number>()
  for (const distance of distances) {
    const exact = distance * PLACES_IN_A_PIXEL
    for (const step of new Set([Math.floor(exact), Math.ceil(exact)])) {
      weights.set(step, (weights.get(step) ?? 0) + (1 - Math.abs(exact - step)) / distances.length)
    }
  }
  const stops = [...weights].map(([step, weight]) => ({ step, weight }))
  return stops.toSorted((a, b) => (a.step % PLACES_IN_A_PIXEL) - (b.step % PLACES_IN_A_PIXEL))
}

/** `room` is added before the buffer, for what slides in from there. */
function drawSlide(engine: EngineContext, first: LayerJob, slot: Slot, stops: readonly Stop[], room: number) {
  const { scope } = engine
  const along = (length: number): Vec2 => (slot === SLOTS[0] ? { x: length, y: 0 } : { x: 0, y: length })
  const { x, y } = along(room)
  const padOffset = { x: (scope.padOffset?.x ?? 0) + x, y: (scope.padOffset?.y ?? 0) + y }
  const drawAt = (part: number) => {
    const { matrix } = first.state
    const moved = matrix.with(slot, matrix[slot] + part / PLACES_IN_A_PIXEL / scope.resScale) as unknown as Affine2D
    const job = { ...first, state: { ...first.state, matrix: moved } }
    const larger = { width: scope.width + x, height: scope.height + y, padOffset }
    return within(engine, larger, () => routeOf(engine, job, momentRules(null)).draw())
  }
  return withTargets(engine, function* (own) {
    let picture: RenderTarget | null = null
    let drawnPart = -1
    return yield* sumOfSamples(
      engine,
      stops.map(({ weight }) => weight),
      function* (index) {
        const { step } = stops[index]!
        const part = step % PLACES_IN_A_PIXEL
        if (part !== drawnPart) picture = own.replace(picture, yield* drawAt((drawnPart = part)))
        if (!picture?.drawn) return null
        const corner = along((step - part) / PLACES_IN_A_PIXEL - room)
        const region = { ...picture.drawn, x: picture.drawn.x + corner.x, y: picture.drawn.y + corner.y }
        return alignedDrawing(picture.drawnTexture, corner, intersectPixels(region, allPixels(scope)), false)
      },
    )
  })
}
