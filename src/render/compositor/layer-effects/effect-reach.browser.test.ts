import { describe, expect, it } from 'vitest'
import { boundsAround, boundsOfPoints, growBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { defaultValues, drawEffect, effectDefinition } from '../../testing/effect-bench.ts'
import { effect } from '../../testing/layer-effects.ts'
import { passBench, picture } from '../../testing/pass-bench.ts'
import { box, drawFrame, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'
import { shownThroughEffects } from './effect-reach.ts'

const SIDE = 240
const MIDDLE = SIDE / 2
const size = { width: SIDE, height: SIDE }
const engine = createEngineContext(passBench().gl)
const CONTENT = { x: 60, y: 40 }
const moved = (x: number, y: number) => ({ x, y })

/** White on the layer's rectangle. */
const solid = picture(SIDE, SIDE, (x, y) =>
  Math.abs(x + 0.5 - MIDDLE) < CONTENT.x / 2 && Math.abs(y + 0.5 - MIDDLE) < CONTENT.y / 2
    ? [1, 1, 1, 1]
    : [0, 0, 0, 0],
)

const CASES: readonly [id: string, params: EvaluatedParams][] = [
  ['radial-blur', { amount: 70 }],
  ['radial-blur', { amount: 40, type: 1 }],
  ['zoom-blur', { amount: 60, center: moved(10, 0) }],
  ['bend', { bend: 120, start: moved(-30, 0), end: moved(30, 0) }],
  ['bend', { bend: -200, start: moved(0, 20), end: moved(0, -20), prestart: 3 }],
  ['bend', { bend: 90, start: moved(0, 0), end: moved(30, 10), distort: 1 }],
  ['fisheye', { size: 100 }],
  ['fisheye', { size: 80, convergence: -150, center: moved(20, 0) }],
  ['mosaic', { scale: 20 }],
  ...Array.from({ length: 14 }, (_, style): [string, EvaluatedParams] => ['warp', { style, bend: 60, hDist: 30 }]),
  ...Array.from({ length: 14 }, (_, style): [string, EvaluatedParams] => ['warp', { style, bend: -130, axis: 1 }]),
  ['mirror', { center: moved(15, 5), angle: 200 }],
  ['bulge', { hRadius: 50, vRadius: 30, height: 3 }],
  ['bulge', { hRadius: 50, vRadius: 30, height: -3, center: moved(20, 20) }],
  ['tile-edges', { expandRight: 40, expandUp: 30 }],
  ['corner-pin', { upperLeft: moved(-30, 10), lowerRight: moved(20, 40) }],
  ['basic-3d', { yaw: 50, pitch: 30, roll: 20 }],
  ['linear-array', { copies: 4, offset: moved(20, 10), rotation: 20, scaleStep: 110, anchor: moved(5, 5) }],
  ['radial-array', { radius: 50, scaleStep: 90, phase: 30 }],
  ['radial-array', { radius: 50, autoStep: 0, orient: 0, copies: 3, center: moved(10, 0) }],
  ['transform-fx', { rotation: 30, scale: moved(150, 80), skew: 20, position: moved(10, 10) }],
  ['chromatic-aberration', { amount: 80, center: moved(20, -10) }],
  ['chromatic-aberration', { amount: 90, mode: 1, angle: 30 }],
  ['chromatic-aberration', { amount: 120, mode: 2, center: moved(-10, 10) }],
  ...Array.from({ length: 6 }, (_, seed): [string, EvaluatedParams] => [
    'twitch',
    { amplitude: 100, mode: 0, seed, slide: moved(40, 20), rotation: 40, scale: moved(40, 40), rgbSplit: 30 },
  ]),
  ['ripple', { radius: 100 }],
  ['wave-distort', { direction: 30, height: 20 }],
  ['turbulent-displace', { amount: 30, size: 20 }],
  ['fast-box-blur', { radius: 24 }],
  ['fast-box-blur', { radius: 36 }],
  ['drop-shadow', { distance: 30, softness: 20 }],
  ['long-shadow', { length: 50 }],
]

describe('the area that a distorted layer is expected in', () => {
  it.each(CASES)('holds all that is drawn, in a composition too: %s %o', (id, params) => {
    const drawn = drawEffect(id, solid, params, { content: CONTENT })
    const pixels = Array.from({ length: SIDE * SIDE }, (_, i) => moved(i % SIDE, Math.floor(i / SIDE)))
    const shown = pixels.filter((_, i) => drawn.data[i * 4 + 3]! > 0.01)
    const { minX, minY, maxX, maxY } = boundsOfPoints(shown)
    // A pixel's soft edge reaches into its neighbour.
    const content = boundsAround(moved(MIDDLE, MIDDLE), CONTENT.x + 1, CONTENT.y + 1)
    const whole = { ...defaultValues(effectDefinition(id)), ...params }
    const place = {
      matrix: [1, 0, 0, 1, MIDDLE, MIDDLE] as const,
      scale: 1,
      content: boundsAround(moved(0, 0), CONTENT.x, CONTENT.y),
      effects: [{ effectId: id, instanceId: id, params: whole }],
    }
    const expected = growBounds(shownThroughEffects(content, place, content), 2, 2)
    const white = { r: 1, g: 1, b: 1, a: 1 }
    const layer = box(size, { at: moved(90, 100), size: CONTENT, color: white, effects: [effect(id, whole)] })
    const inComposition = drawFrame(engine, scene(SIDE, SIDE, [layer]))
    const wrong = pixels.filter((_, i) => Math.abs(inComposition.data[i * 4 + 3]! - drawn.data[i * 4 + 3]!) > 0.02)
    expect(wrong).toEqual([])
    const sides = [minX - expected.minX, minY - expected.minY, expected.maxX - maxX - 1, expected.maxY - maxY - 1]
    expect(sides.map((room) => Math.min(0, room))).toEqual([0, 0, 0, 0])
  })
})
