import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { bytesAt, largestDifference, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const CLEAR: Pixel = [0, 0, 0, 0]
/** Pixels of the layer, from its middle. */
type Point = readonly [x: number, y: number]

const SIDE = 65
const MIDDLE = 32
/** Red and green tell each pixel's place on the layer, so that a distorted picture tells where it comes from. */
const places = picture(SIDE, SIDE, (x, y) => [x - MIDDLE, y - MIDDLE, 0, 1])
const small = { x: 21, y: 21 }
const smallPlaces = picture(SIDE, SIDE, (x, y) =>
  Math.max(Math.abs(x - MIDDLE), Math.abs(y - MIDDLE)) <= 10 ? [x - MIDDLE, y - MIDDLE, 0, 1] : CLEAR,
)

const pixelOf = (image: Picture, [x, y]: Point) => pixelAt(image, x + MIDDLE, y + MIDDLE)
const near = (place: Point | null) =>
  place ? [...place, 0, 1].map((value) => expect.closeTo(value, 1) as number) : CLEAR
const map = (value: number): EffectJob => ({ ...FLOAT, map: picture(SIDE, SIDE, () => [value, value, value, 1]) })
const moved = (x: number, y: number) => ({ x, y })

type Row = [id: string, name: string, params: EvaluatedParams, at: Point, from: Point | null, job?: EffectJob]

const ROWS: readonly Row[] = [
  ['bulge', 'magnifies', { hRadius: 20, vRadius: 20, roundness: 0 }, [10, 0], [5, 0]],
  ['bulge', 'pinches', { hRadius: 20, vRadius: 20, roundness: 0, height: -1 }, [0, 5], [0, 10]],
  ['bulge', 'ends at its rim', { hRadius: 20, vRadius: 10 }, [0, 10], [0, 10]],
  ['bulge', 'is weak near pinned edges', { roundness: 0, hRadius: 64, vRadius: 64, pinEdges: 1 }, [32, 0], [31.2, 0]],
  // Half a circle of radius 10 over 31.4 pixels: its top shows the middle of the way.
  [
    'bend',
    'rolls the way from start to end',
    { bend: 180, start: moved(-10, 20), end: moved(-10, 20 - 10 * Math.PI) },
    [0, 10],
    [-10, 20 - 5 * Math.PI],
  ],
  [
    'bend',
    'leaves out what comes before the start',
    { bend: 90, start: moved(0, 0), end: moved(0, -20), prestart: 0 },
    [0, 5],
    null,
  ],
  [
    'bend',
    'or leaves it as it is',
    { bend: 90, start: moved(0, 0), end: moved(0, -20), prestart: 1 },
    [-20, 5],
    [-20, 5],
  ],
  ['fisheye', 'shows a ball', {}, [13, 0], [10.63, 0]],
  ['fisheye', 'shows nothing beside the ball', {}, [30, 30], null],
  ['fisheye', 'is hollow below 0', { convergence: -100 }, [0, 13], [0, 22.79]],
  ['mosaic', 'repeats the layer', { scale: 50 }, [8, -20], [16, 25]],
  ['mosaic', 'lets the original show', { scale: 50, blend: 50 }, [8, 0], [12, 0]],
  ['warp', 'arches', { style: 3 }, [0, 0], [0, 16.25]],
  ['warp', 'arches sideways', { style: 3, axis: 1 }, [0, 0], [-16.25, 0]],
  ['warp', 'twists', { style: 12 }, [0, 0], [0, 0]],
  ['warp', 'has a perspective', { bend: 0, hDist: 50 }, [13, 6], [13, 5]],
  ['mirror', 'to the right', { center: moved(4, 0) }, [10, 3], [-2, 3]],
  ['mirror', 'downwards', { angle: 90 }, [10, 3], [10, -3]],
  ['polar-coords', 'rolls rows into rings', { interpolation: 100 }, [13, 0], [16.25, -6.5]],
  ['polar-coords', 'shows nothing beside the last ring', { interpolation: 1 }, [30, 30], null],
  ['polar-coords', 'rolls them out again', { interpolation: 100, conversion: 1 }, [13, 0], [15.455, -5.02]],
  ['ripple', 'moves inwards and outwards', { radius: 100, height: 4, conversion: 0, width: 40 }, [10, 0], [13.13, 0]],
  ['ripple', 'ends at its radius', { radius: 50, height: 4 }, [0, 23], [0, 23]],
  ['wave-distort', 'runs to the right', {}, [10, 3], [10, 13]],
  ['wave-distort', 'runs down', { direction: 0 }, [0, 10], [-10, 10]],
  ['wave-distort', 'has steps', { waveType: 1 }, [-10, 0], [-10, -10]],
  ['wave-distort', 'moves on with its phase', { phase: 180 }, [10, 0], [10, -10]],
  ['wave-distort', 'is lower near a pinned edge', { pinning: 5, width: 100 }, [25, 0], [25, 8.64]],
  ['lens-distortion', 'straightens', { fov: 90, orientation: 0 }, [13, 0], [15.75, 0]],
  ['lens-distortion', 'bends', { fov: -90 }, [0, 13], [0, 10.56]],
  [
    'corner-pin',
    'moves corners in perspective',
    // The diagonals of the shape cross where the middle of the layer is seen.
    { upperLeft: moved((32.5 * 4) / 7, 0), upperRight: moved((-32.5 * 4) / 7, 0) },
    [0, -13],
    [0, 0],
  ],
  ['corner-pin', 'ignores crossed corners', { upperLeft: moved(200, 0) }, [5, 6], [5, 6]],
  ['basic-3d', 'rolls clockwise', { roll: 90 }, [0, 10], [10, 0]],
  ['basic-3d', 'is narrow from the side', { yaw: 60, perspective: 0 }, [10, 5], [20, 5]],
  ['basic-3d', 'is seen from behind', { pitch: 180 }, [10, 5], [10, -5]],
  ['basic-3d', 'vanishes edge-on', { yaw: 90 }, [0, 0], null],
  ['transform-fx', 'moves', { position: moved(5, -3) }, [10, 10], [5, 13]],
  [
    'transform-fx',
    'scales about its anchor',
    { anchor: moved(2, 2), position: moved(2, 2), scale: moved(50, 200) },
    [12, 12],
    [22, 7],
  ],
  ['transform-fx', 'turns clockwise', { rotation: 90 }, [0, 10], [10, 0]],
  ['transform-fx', 'skews', { skew: 45 }, [10, 4], [6, 4]],
  ['transform-fx', 'vanishes without a size', { scale: moved(0, 100) }, [0, 0], null],
  ['tile-edges', 'repeats', { expandRight: 20 }, [15, 0], [-6, 0], { ...FLOAT, content: small }],
  [
    'tile-edges',
    'mirrors',
    { expandRight: 20, expandUp: 9, tiling: 1 },
    [15, -12],
    [6, -9],
    { ...FLOAT, content: small },
  ],
  ['tile-edges', 'reaches no farther', { expandRight: 20 }, [-11, 0], null, { ...FLOAT, content: small }],
  ['displacement-map', 'follows a light map', { maxDisp: moved(6, 4) }, [1, 1], [7, 5], map(1)],
  ['displacement-map', 'stands still on grey', { maxDisp: moved(6, 4) }, [1, 1], [1, 1], map(0.5)],
  [
    'displacement-map',
    'is as strong in the last pixels of a map as beside them',
    { maxDisp: moved(5, 0), quality: 2 },
    [10, 10],
    [14, 10],
    { ...FLOAT, map: picture(SIDE, SIDE, (x, y) => (Math.max(x, y) <= MIDDLE + 10 ? [0.9, 0.5, 0, 1] : CLEAR)) },
  ],
  ['displacement-map', 'takes light for near', { maxDisp: moved(6, 4), stretch: 1 }, [7, 5], [1, 1], map(1)],
  ['displacement-map', 'solves depths', { maxDisp: moved(8, 0), stretch: 1, quality: 3 }, [5, 1], [1, 1], map(0.75)],
  ['displacement-map', 'zooms', { mode: 1, zoomAmount: 25 }, [20, 10], [16, 8], map(1)],
  ['displacement-map', 'reflects at the edges', { maxDisp: moved(20, 0), wrapPixels: 1 }, [22, 0], [23, 0], map(1)],
]

describe('distortions show', () => {
  it.each(ROWS)('%s %s', (id, _name, params, at, from, job = FLOAT) => {
    const input = job.content ? smallPlaces : places
    expect(pixelOf(drawEffect(id, input, params, job), at)).toEqual(near(from))
  })

  it('the same through a soft map as through a solid one of the same colors', () => {
    const stripes = picture(SIDE, SIDE, (x) => [Number(x % 8 < 4), 0, 0, 1])
    const value = (x: number, y: number) => Math.max(0, 1 - Math.hypot(x - MIDDLE, y - MIDDLE) / 30)
    const through = (isSoft: boolean) => {
      const light = picture(SIDE, SIDE, (x, y) => [value(x, y), value(x, y), 0, isSoft ? value(x, y) : 1])
      return drawEffect('displacement-map', stripes, { maxDisp: moved(20, 20), quality: 2 }, { ...FLOAT, map: light })
    }
    expect(largestDifference(through(true), through(false))).toBeLessThan(3)
  })

  it('Turbulence with smooth bends that stand still at pinned edges, the same at every resolution', () => {
    const params = { amount: 10, size: 20, complexity: 3, seed: 7, pinning: 1 }
    const whole = drawEffect('turbulent-displace', places, params, FLOAT)
    const shift = (image: Picture, at: Point) => pixelOf(image, at).map((value, index) => value - (at[index] ?? 0))
    expect(shift(whole, [-32, 5])).toEqual([0, 0, 0, 1].map((value) => expect.closeTo(value, 0) as number))
    const inside = Array.from({ length: 40 * 40 }, (_, i) => shift(whole, [(i % 40) - 20, Math.floor(i / 40) - 20]))
    const farthest = Math.max(...inside.map(([x, y]) => Math.hypot(x!, y!)))
    expect([farthest > 2, farthest < 10]).toEqual([true, true])
    const half = picture(33, 33, (x, y) => [2 * x - MIDDLE, 2 * y - MIDDLE, 0, 1])
    const drawn = drawEffect('turbulent-displace', half, params, { ...FLOAT, resolution: 0.5 })
    const [x, y] = pixelAt(drawn, 20, 12)
    expect(Math.hypot(x! - pixelOf(whole, [8, -8])[0]!, y! - pixelOf(whole, [8, -8])[1]!)).toBeLessThan(1.5)
  })
})

/** Strong settings under which the shape's edges lie in the picture. */
const STRONG: readonly [id: string, params: EvaluatedParams][] = [
  ['bulge', { hRadius: 30, vRadius: 30, height: -2, antialias: 1 }],
  ['bend', { bend: 200, start: moved(0, 20), end: moved(0, -20) }],
  ['fisheye', {}],
  ['mosaic', { scale: 37 }],
  ['warp', { style: 12 }],
  ['mirror', { angle: 30 }],
  ['polar-coords', { interpolation: 80 }],
  ['ripple', { radius: 90 }],
  ['wave-distort', { waveType: 1, direction: 70 }],
  ['lens-distortion', { fov: -150 }],
  ['corner-pin', { upperLeft: moved(10, 20), lowerRight: moved(-30, 0) }],
  ['basic-3d', { yaw: 40, pitch: 30 }],
  ['transform-fx', { rotation: 20, scale: moved(70, 30) }],
  ['tile-edges', { expandRight: 20, expandDown: 7.5, blendBorders: 50 }],
  ['turbulent-displace', { amount: 20, size: 20 }],
]

describe('distorted edges', () => {
  it.each(STRONG)('are smooth, without a dark fringe and without a loss of light: %s', (id, params) => {
    const bright = picture(SIDE, SIDE, (x, y) => (x > 22 && x < 46 && y > 22 && y < 40 ? [4, 4, 4, 1] : CLEAR))
    const drawn = drawEffect(id, bright, params, { ...FLOAT, content: { x: 41, y: 41 } })
    const pixels = Array.from({ length: SIDE * SIDE }, (_, i) => pixelAt(drawn, i % SIDE, Math.floor(i / SIDE)))
    const lights = pixels.filter(([, , , alpha]) => alpha! > 0.01).map(([red]) => red!)
    expect([Math.min(...lights), Math.max(...lights)]).toEqual([4, 4].map((v) => expect.closeTo(v, 3) as number))
    expect(pixels.filter(([, , , alpha]) => alpha! > 0.1 && alpha! < 0.9).length).toBeGreaterThan(10)
    expect(pixels.every(([, , , alpha]) => alpha! >= 0 && alpha! < 1.00001)).toBe(true)
  })

  it('have no seams between the copies of an opaque layer that ends within pixels', () => {
    const content = { x: 40.4, y: 40.4 }
    const share = (x: number) => Math.min(1, Math.max(0, content.x / 2 - Math.abs(x - MIDDLE) + 0.5))
    const solid = picture(SIDE, SIDE, (x, y) => [1, 0.4, 0.2, share(x) * share(y)])
    const tiled = drawEffect('tile-edges', solid, { expandLeft: 40, expandRight: 40 }, { content })
    const copies = drawEffect('mosaic', solid, { scale: 31 }, { content })
    const seen = [
      ...Array.from({ length: SIDE }, (_, x) => bytesAt(tiled, x, 30)),
      ...Array.from({ length: 37 }, (_, x) => bytesAt(copies, x + 14, x + 14)),
    ]
    expect(seen.map((pixel) => pixel.slice(0, 3))).toEqual(seen.map(() => [255, 102, 51]))
    // The shares of border pixels are rounded.
    expect(Math.min(...seen.map((pixel) => pixel[3]!))).toBeGreaterThan(252)
  })

  it('average fine patterns that shrink', () => {
    const stripes = picture(256, 256, (x) => (x % 2 === 0 ? [1, 1, 1, 1] : [0, 0, 0, 1]))
    for (const [id, params] of [
      ['transform-fx', { scale: moved(10, 10) }],
      ['basic-3d', { yaw: 80, perspective: 0 }],
      ['mosaic', { scale: 12.5 }],
    ] as const) {
      const drawn = drawEffect(id, stripes, params, FLOAT)
      const grays = Array.from({ length: 16 }, (_, x) => pixelAt(drawn, 120 + x, 130)[0]!)
      expect([id, Math.min(...grays) > 0.4, Math.max(...grays) < 0.6]).toEqual([id, true, true])
    }
  })
})
