import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { createEngineContext } from '../../compositor/engine/create-engine-context.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'
import { box, drawFrame, renderScene, scene } from '../../testing/scene-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const CLEAR: Pixel = [0, 0, 0, 0]
type Point = readonly [x: number, y: number]

const SIDE = 65
const MIDDLE = 32
/** One white pixel beside a red one, in the middle. */
const mark = picture(SIDE, SIDE, (x, y) =>
  y !== MIDDLE ? CLEAR : x === 32 ? [1, 1, 1, 1] : x === 33 ? [1, 0, 0, 1] : CLEAR,
)
const moved = (x: number, y: number) => ({ x, y })
const pixelOf = (image: Picture, [x, y]: Point) => pixelAt(image, x + MIDDLE, y + MIDDLE)
const near = (pixel: readonly number[]) => pixel.map((value) => expect.closeTo(value, 2) as number)

describe('arrays', () => {
  const white = (alpha = 1): Pixel => [1, 1, 1, alpha]
  const red = (alpha = 1): Pixel => [1, 0, 0, alpha]
  it.each<[id: string, name: string, params: EvaluatedParams, found: [Point, Pixel][]]>([
    [
      'linear-array',
      'in steps',
      { offset: moved(10, 3) },
      [
        [[0, 0], white()],
        [[20, 6], white()],
        [[30, 9], CLEAR],
      ],
    ],
    [
      'linear-array',
      'that fade',
      { offset: moved(10, 0), endOpacity: 0 },
      [
        [[10, 0], white(0.5)],
        [[20, 0], CLEAR],
      ],
    ],
    [
      'linear-array',
      'that turn',
      { offset: moved(10, 0), rotation: 90 },
      [
        [[10, 1], red()],
        [[19, 0], red()],
      ],
    ],
    [
      'linear-array',
      'that grow',
      { offset: moved(10, 0), scaleStep: 300 },
      [
        [[10, 0], white()],
        [[13, 0], red()],
      ],
    ],
    [
      'linear-array',
      'with the first on top',
      { offset: moved(1, 0), copies: 2 },
      [
        [[1, 0], red()],
        [[2, 0], red()],
      ],
    ],
    ['linear-array', 'with the last on top', { offset: moved(1, 0), copies: 2, stacking: 1 }, [[[1, 0], white()]]],
    [
      'radial-array',
      'round a centre',
      { radius: 20, copies: 4 },
      [
        [[20, 0], white()],
        [[0, 20], white()],
        [[0, 21], red()],
        [[-21, 0], red()],
        [[0, 0], CLEAR],
      ],
    ],
    [
      'radial-array',
      'that stay upright',
      { radius: 20, autoStep: 0, angleStep: 90, phase: 90, copies: 2, orient: 0 },
      [
        [[1, 20], red()],
        [[-20, 0], white()],
        [[0, -20], CLEAR],
      ],
    ],
  ])('%s %s', (id, _name, params, found) => {
    const drawn = drawEffect(id, mark, params, FLOAT)
    expect(found.map(([at]) => pixelOf(drawn, at))).toEqual(found.map(([, pixel]) => near(pixel)))
  })

  it('stand along the outline of another layer, also where only copies are in the frame', () => {
    const size = { width: 40, height: 40 }
    const outline = { size: moved(20, 20), color: { r: 0, g: 0, b: 0, a: 0 }, visible: false }
    const guide = box(size, { ...outline, at: moved(10, 10) })
    const params = { pathLayer: guide.id, copies: 4, orient: 0 }
    const dot = { size: moved(3, 3), color: { r: 1, g: 0, b: 0, a: 1 } }
    const engine = createEngineContext(passBench().gl)
    const earlier = { ...box(size, { ...outline, at: moved(90, 90) }), id: guide.id, outPoint: 1 }
    const pieces = [earlier, { ...guide, id: 'later', inPoint: 1 }].map((piece) => ({ ...piece, cutGroup: 'cut' }))
    const trials = [
      { at: moved(20, 20), guides: [guide], time: 0 },
      { at: moved(-90, 20), guides: [guide], time: 0 },
      { at: moved(20, 20), guides: pieces, time: 1 },
    ]
    for (const { at, guides, time } of trials) {
      const layer = box(size, { ...dot, at, effects: [effect('path-array', params)] })
      const drawn = drawFrame(engine, scene(40, 40, [layer, ...guides]), { time })
      // A rectangle starts in the middle of its top edge.
      const places = [
        [20, 10],
        [30, 20],
        [20, 30],
        [10, 20],
        [10, 10],
      ] as const
      expect(places.map(([x, y]) => bytesAt(drawn, x, y)[3])).toEqual([255, 255, 255, 255, 0])
    }
    const alone = box(size, {
      ...dot,
      at: moved(20, 20),
      effects: [effect('path-array', { ...params, pathLayer: 'gone' })],
    })
    expect(bytesAt(drawFrame(engine, scene(40, 40, [alone])), 21, 21)).toEqual([255, 0, 0, 255])
  })

  it.each([
    ['linear-wipe', {}],
    ['cc-line-sweep', { direction: 0, slant: 0, feather: 0 }],
  ])('are wiped away one after the other: %s', async (wipe, params) => {
    const row = effect('linear-array', { copies: 5, offset: moved(8, 0) })
    const star = { size: moved(4, 4), color: { r: 1, g: 0, b: 0, a: 1 } }
    const leftAt = async (completion: number) => {
      const effects = [row, effect(wipe, { ...params, completion })]
      const drawn = await renderScene(scene(40, 4, [box({ width: 40, height: 4 }, { ...star, effects })]))
      return [1, 9, 17, 18, 25, 34].map((x) => bytesAt(drawn, x, 1)[3])
    }
    expect(await leftAt(50)).toEqual([0, 0, 0, 255, 255, 255])
    expect(await leftAt(90)).toEqual([0, 0, 0, 0, 0, 255])
  })
})

describe('Fill', () => {
  const half = picture(SIDE, SIDE, () => [0.2, 0.9, 0.4, 0.5])
  const stops = (...colors: Pixel[]) =>
    colors.map(([r, g, b, a], index) => ({ pos: index / Math.max(1, colors.length - 1), color: { r, g, b, a } }))
  const black: Pixel = [0, 0, 0, 1]
  const white: Pixel = [1, 1, 1, 1]
  it.each<[name: string, params: EvaluatedParams, at: Point, expected: Pixel]>([
    ['solid', { color: { r: 2, g: 0, b: 0.25, a: 0.5 } }, [0, 0], [2, 0, 0.25, 0.25]],
    ['where nothing is', { color: { r: 0, g: 1, b: 0, a: 1 }, invert: 1 }, [9, 9], [0, 1, 0, 0.5]],
    ['nothing', { fillType: 3 }, [0, 0], CLEAR],
    ['linear', { fillType: 1 }, [-16, 20], [0.746, 0.746, 0.746, 0.5]],
    ['radial', { fillType: 2, start: moved(0.5, 0.5), end: moved(1, 0.5) }, [0, 13], [0.6, 0.6, 0.6, 0.5]],
    ['radial without a radius', { fillType: 2, start: moved(0.5, 0.5), end: moved(0.5, 0.5) }, [1, 0], [0, 0, 0, 0.5]],
    [
      'five colours',
      { fillType: 1, stops: stops(black, white, black, [0, 0, 1, 0.5], black) },
      [16, 0],
      [0, 0, 0.985, 0.254],
    ],
    ['one colour', { fillType: 1, stops: stops([0, 0, 1, 1]) }, [16, 0], [0, 0, 1, 0.5]],
    ['without a gradient', { fillType: 1, stops: [] }, [-32, 0], [0.99, 0.99, 0.99, 0.5]],
  ])('%s', (_name, params, at, expected) => {
    expect(pixelOf(drawEffect('fill', half, params, FLOAT), at)).toEqual(near(expected))
  })
})

describe('Grid', () => {
  const gray = picture(SIDE, SIDE, () => [0.5, 0.5, 0.5, 1])
  const blue = { r: 0, g: 0, b: 1, a: 1 }
  it.each<[name: string, params: EvaluatedParams, at: Point, expected: Pixel]>([
    ['draws lines', { size: 10, border: 3 }, [11, 5], [1, 1, 1, 1]],
    ['draws nothing between them', { size: 10, border: 3 }, [14, 5], [1, 1, 1, 0]],
    ['smooths lines that end within pixels', { size: 10, border: 2 }, [1, 5], [1, 1, 1, 0.5]],
    ['fills the cells', { size: 10, border: 3, invert: 1, opacity: 50 }, [14, 5], [1, 1, 1, 0.5]],
    ['turns', { size: 20, border: 3, rotation: 45, anchor: moved(2, 0) }, [9, 7], [1, 1, 1, 1]],
    ['is grey when it is too fine', { size: 1, border: 0.5 }, [7, 3], [1, 1, 1, 0.75]],
    ['has soft lines', { size: 40, border: 10, feather: 10 }, [5, 15], [1, 1, 1, 0.5]],
    ['lies over the layer', { size: 10, border: 2, blend: 1, color: blue }, [1, 5], [0.25, 0.25, 0.75, 1]],
    ['lights the layer', { size: 10, border: 3, blend: 2, color: blue }, [0, 5], [0.5, 0.5, 1, 1]],
  ])('%s', (_name, params, at, expected) => {
    expect(pixelOf(drawEffect('grid', gray, params, FLOAT), at)).toEqual(near(expected))
  })
})

describe('Composite', () => {
  const input = picture(1, 1, () => [0.5, 1, 0, 0.5])
  it.each<[name: string, params: EvaluatedParams, expected: Pixel]>([
    ['on top', {}, [0.5, 1, 0, 0.75]],
    ['multiplied', { blend: 1 }, [5 / 12, 1, 0, 0.75]],
    ['behind, fainter, with the alpha that was there', { order: 1, opacity: 50, rgbOnly: 1 }, [0.5, 1, 0, 0.5]],
  ])('%s', (_name, params, expected) => {
    expect(pixelAt(drawEffect('composite', input, params, FLOAT), 0, 0)).toEqual(near(expected))
  })
})
