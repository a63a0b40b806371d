import { describe, expect, it } from 'vitest'
import { DEFAULT_STROKE_EXTRAS, type StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { Color, GradientStop, PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { passBench, pixelAt } from '../../testing/pass-bench.ts'
import { centered, renderScene, scene, transformed } from '../../testing/scene-bench.ts'
import { readRaster } from '../../testing/raster-pictures.ts'
import { GradientShapeCache } from './gradient-shape-cache.ts'
import type { GradientShapeSpec, ShapeRasterInput } from './raster-types.ts'
import { ShapeRasterCache } from './shape-raster-cache.ts'

const { gl } = passBench()

const RED: Color = { r: 1, g: 0, b: 0, a: 1 }
const BLUE: Color = { r: 0, g: 0, b: 1, a: 1 }
const CLEAR: Color = { r: 0, g: 0, b: 0, a: 0 }

const shapes = new ShapeRasterCache(gl)
const gradients = new GradientShapeCache(gl)
const extras = (changes: Partial<StrokeExtras>): StrokeExtras => ({ ...DEFAULT_STROKE_EXTRAS, ...changes })
const line: PathValue = { closed: false, vertices: [cornerVertex(0, 0), cornerVertex(100, 0)] }
const square = primitiveShapePath('rectangle', { x: 50, y: 50 }, { x: 100, y: 100 })
const stroked = (path: PathValue, more: Partial<ShapeRasterInput> = {}): ShapeRasterInput => ({
  path,
  fill: CLEAR,
  stroke: RED,
  strokeWidth: 10,
  cap: 'butt',
  join: 'miter',
  ...more,
})
const paint = (input: ShapeRasterInput) => readRaster(shapes.get('layer', input))
const rowOf = (picture: ReturnType<typeof readRaster>, xs: number[], y = 0) =>
  xs.map((x) => (picture.alpha(x, y) > 127 ? '#' : '.')).join('')

const gradient = (...colors: Color[]): GradientStop[] =>
  colors.map((color, i) => ({ pos: i / (colors.length - 1), color }))

const spec = (more: Partial<GradientShapeSpec>): GradientShapeSpec => ({
  kind: 'rectangle',
  w: 100,
  h: 40,
  cornerRadius: 0,
  points: 5,
  innerRadius: 0.5,
  phase: 0,
  fill: BLUE,
  stroke: RED,
  strokeWidth: 0,
  ...more,
})

describe('painted paths', () => {
  it('lie where the path lies, with holes and strokes', () => {
    const hole = primitiveShapePath('rectangle', { x: 50, y: 50 }, { x: 40, y: 40 })
    const ring: PathValue = { ...square, subpaths: [hole], fillRule: 'evenodd' }
    const picture = paint(stroked(ring, { fill: BLUE }))
    expect(picture.at(20, 20)).toEqual([0, 0, 255, 255])
    expect(picture.at(50, 50)).toEqual([0, 0, 0, 0])
    expect(picture.at(-4, -4)).toEqual([255, 0, 0, 255])
    expect(picture.at(-6, 50)).toEqual([0, 0, 0, 0])
  })

  it('keep strokes inside or outside, under the fill when asked to', () => {
    const inside = paint(stroked(square, { strokePosition: 'inside' }))
    expect(rowOf(inside, [-1, 1, 9, 11], 50)).toBe('.##.')
    const outside = paint(stroked(square, { strokePosition: 'outside' }))
    expect(rowOf(outside, [-11, -9, -1, 1], 50)).toBe('.##.')
    const below = paint(stroked(square, { fill: BLUE, fillOverStroke: true }))
    expect([below.at(-2, 50), below.at(2, 50)]).toEqual([
      [255, 0, 0, 255],
      [0, 0, 255, 255],
    ])
    const open = paint(stroked({ ...square, closed: false }, { strokePosition: 'inside' }))
    expect(rowOf(open, [-4, 4], 50)).toBe('..')
    expect(rowOf(open, [96, 104], 50)).toBe('##')
  })

  it('trim and dash', () => {
    const xs = [5, 15, 25, 35, 45, 55, 65, 75, 85, 95]
    const strokedWith = (changes: Partial<StrokeExtras>, more: Partial<ShapeRasterInput> = {}) =>
      rowOf(paint(stroked(line, { extras: extras(changes), ...more })), xs)
    expect(strokedWith({ trimStart: 20, trimEnd: 60 })).toBe('..####....')
    expect(strokedWith({ trimEnd: 50, trimOffset: 180 })).toBe('.....#####')
    expect(strokedWith({ dash: 10 })).toBe('#.#.#.#.#.')
    expect(strokedWith({ dash: 20, dashGap: 10, dashOffset: 10 })).toBe('.##.##.##.')
    const strokePaint = { type: 'path' as const, stops: gradient(RED, BLUE) }
    expect(strokedWith({ dash: 10, trimStart: 50 }, { strokePaint })).toBe('.....#.#.#')
    // Whole pixels stay whole along all the line.
    const fine = paint(stroked(line, { extras: extras({ dash: 4 }) }))
    for (let x = 0; x < 100; x++) expect([x, fine.alpha(x, 0)]).toEqual([x, x % 8 < 4 ? 255 : 0])
  })

  it('have no spikes where a dash goes round a corner into a curve', async () => {
    const smooth = (p: Vec2, handle: Vec2) => ({ p, in: handle, out: { x: -handle.x, y: -handle.y } })
    const vertices = [
      cornerVertex(101.87759707449004, -3.6764005571603775),
      smooth({ x: 95.38416999334004, y: 26.352364748007684 }, { x: 2.4790022056549788, y: -2.1840367885306478 }),
      cornerVertex(52.829127947334214, 40.002329079583504),
      cornerVertex(46.481286234920844, -3.6764005571603735),
      smooth({ x: 65.97728830005506, y: -24.581848436928954 }, { x: 14.96438315603882, y: -0.3540956578217447 }),
      cornerVertex(89.99843070807401, -24.376791783927988),
    ]
    const layer = centered('shape', { width: 320, height: 180 }, { shapeKind: 'path', defaultStrokeWidth: 16 })
    if (layer.props.type !== 'shape') throw new TypeError(layer.type)
    const { shape } = layer.props
    shape.path = staticProperty({ closed: true, vertices })
    Object.assign(shape, {
      dash: staticProperty(17),
      dashGap: staticProperty(6),
      strokeJoin: 'miter',
      strokeCap: 'butt',
    })
    const enlarged = transformed(layer, {
      scale: staticProperty({ x: 200, y: 200 }),
      anchor: staticProperty({ x: 100, y: 10 }),
    })
    const picture = await renderScene(scene(320, 180, [enlarged]))
    for (const y of [94, 100, 106]) expect(pixelAt(picture, 178, y)[3]).toBe(0)
  })

  it('taper towards their ends', () => {
    const picture = paint(stroked(line, { strokeWidth: 40, extras: extras({ taperStart: 100 }) }))
    const widthAt = (x: number) => {
      let width = 0
      for (let y = -22; y < 22; y++) if (picture.alpha(x, y) > 127) width++
      return width
    }
    expect([25, 50, 75].map(widthAt)).toEqual([10, 20, 30])
  })

  it('change their colour along the way, also round corners and without stripes where they fade', () => {
    const strokePaint = { type: 'path' as const, stops: gradient(RED, BLUE) }
    const corner: PathValue = {
      closed: false,
      vertices: [cornerVertex(0, 0), cornerVertex(50, 0), cornerVertex(50, 50)],
    }
    const picture = paint(stroked(corner, { strokePaint, join: 'round' }))
    expect(picture.at(2, 0)[0]).toBeGreaterThan(240)
    expect(picture.at(50, 47)[2]).toBeGreaterThan(240)
    expect(picture.alpha(52, -2)).toBe(255)
    expect(picture.alpha(54, -4)).toBeLessThan(60)
    // The edges run straight up to the round corner.
    const wide = paint(stroked(corner, { strokePaint, join: 'round', strokeWidth: 60 }))
    for (let at = 0; at < 50; at++) expect([wide.alpha(at, -29), wide.alpha(78, 49 - at)]).toEqual([255, 255])

    // Where a dash runs on over the start of the path, too.
    const dashed = paint(stroked(square, { strokePaint, extras: extras({ dash: 60, dashGap: 25 }) }))
    expect(dashed.alpha(-3, -3)).toBeGreaterThan(240)

    // Edges between two pixels are even.
    const even = paint(stroked(line, { strokePaint, strokeWidth: 9 }))
    for (let x = 2; x < 98; x++) expect(Math.abs(even.alpha(x, 4) - 128)).toBeLessThan(4)

    // The end of a closed path meets its start on the middle line of their corner.
    const corners = [cornerVertex(0, 0), cornerVertex(100, 0), cornerVertex(100, 100), cornerVertex(0, 100)]
    const whole = paint(stroked({ closed: true, vertices: corners }, { strokePaint, join: 'round', strokeWidth: 24 }))
    for (const [x, y] of [
      [8, 3],
      [-2, -8],
    ] as const) {
      expect([whole.at(x, y)[0]! > 240, whole.at(y, x)[2]! > 240]).toEqual([true, true])
    }

    const half = gradient({ ...RED, a: 0.5 }, { ...BLUE, a: 0.5 })
    const faded = paint(stroked(line, { strokePaint: { type: 'path', stops: half }, fill: BLUE }))
    for (let x = 2; x < 98; x++) expect(Math.abs(faded.alpha(x, 0) - 128)).toBeLessThan(3)
  })

  it('have lines of the same weight at every slant and height, also very fine ones', () => {
    /** How many pixels the line of 100 covers, for each of its own. */
    const weight = (degrees: number, strokeWidth: number, top = 0) => {
      const [x, y] = [100 * Math.cos((degrees * Math.PI) / 180), 100 * Math.sin((degrees * Math.PI) / 180)]
      const path: PathValue = { closed: false, vertices: [cornerVertex(0, top), cornerVertex(x, top + y)] }
      const picture = paint(stroked(path, { strokeWidth }))
      let ink = 0
      for (let row = -2; row < y + 3; row++) for (let at = -2; at < x + 2; at++) ink += picture.alpha(at, row) / 255
      return ink / (100 * strokeWidth)
    }
    const lines = [0.5, 1, 1.3, 2].flatMap((width) => [0, 15, 30, 45, 75].map((degrees) => weight(degrees, width)))
    lines.push(weight(0, 2.2), weight(0, 1, 0.1), weight(0, 1.2, 0.4))
    expect(Math.min(...lines)).toBeGreaterThan(0.92)
    expect(Math.max(...lines)).toBeLessThan(1.12)
  })

  it('have their colour everywhere, also where the round end of a dash reaches past a sharp corner', () => {
    const corner: PathValue = {
      closed: false,
      vertices: [cornerVertex(0, 0), cornerVertex(100, 0), cornerVertex(0, 10)],
    }
    for (const changes of [{ trimEnd: 49 }, { dash: 97, dashGap: 200 }]) {
      const look = { extras: extras(changes), cap: 'round', join: 'miter', strokeWidth: 40 } as const
      const picture = paint(stroked(corner, look))
      expect(picture.at(113, 0)).toEqual([255, 0, 0, 255])
    }
  })

  it('have no line where its gradient has no length', () => {
    const strokePaint = {
      type: 'linear' as const,
      start: { x: 0, y: 0 },
      end: { x: 0, y: 0 },
      stops: gradient(RED, BLUE),
    }
    expect(paint(stroked(line, { strokePaint })).alpha(50, 0)).toBe(0)
  })

  it('have round caps on the visible side only', () => {
    const trimmed = { extras: extras({ trimStart: 5, trimEnd: 20 }), cap: 'round' as const, strokeWidth: 20 }
    // The top edge from 20 to 80, with a cap of radius 10 on either end.
    const outside = paint(stroked(square, { ...trimmed, strokePosition: 'outside' }))
    expect(rowOf(outside, [8, 12, 20, 80, 88, 92], -10)).toBe('.####.')
    expect(rowOf(outside, [12, 50, 88], 5)).toBe('...')
    const translucent = { ...RED, a: 0.5 }
    const faded = paint(stroked(square, { ...trimmed, strokePosition: 'outside', stroke: translucent }))
    for (let x = 14; x < 86; x++) expect(Math.abs(faded.alpha(x, -10) - 128)).toBeLessThan(3)
    const inside = paint(stroked(square, { ...trimmed, strokePosition: 'inside' }))
    expect(rowOf(inside, [8, 12, 50, 88, 92], 10)).toBe('.###.')
  })
})

describe('pictures of shapes', () => {
  it('are painted again only for other content or another scale', () => {
    const cache = new ShapeRasterCache(gl)
    const input = () => stroked(structuredClone(square))
    const first = cache.get('a', input(), { scale: 1.05 })
    expect(cache.get('a', input(), { scale: 1.05 })).toBe(first)
    expect(cache.get('a', input(), { scale: 1.21 })).not.toBe(first)
    expect(cache.get('a', { ...input(), strokeWidth: 11 }, { scale: 1.21 })!.width).toBe(100 + 2 * 10)
    cache.clear()
    expect(
      cache.get('a', { ...input(), path: { closed: false, vertices: [cornerVertex(0, 0)] } }, { scale: 1 }),
    ).toBeNull()
  })

  it('cover huge shapes at a lower resolution', () => {
    const wide = primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 6000, y: 100 })
    const raster = shapes.get('wide', stroked(wide, { fill: BLUE, strokeWidth: 0 }), { scale: 1 })!
    expect(raster.width).toBe(6004)
    expect(readRaster(raster).at(2990, 0)).toEqual([0, 0, 255, 255])
  })
})

describe('primitive shapes with gradients', () => {
  it('run from one end of the shape to the other', () => {
    const stops = [
      { pos: 0, color: RED },
      { pos: 1, color: BLUE },
    ]
    const fillPaint = { type: 'linear' as const, start: { x: 0, y: 0.5 }, end: { x: 1, y: 0.5 }, stops }
    const picture = readRaster(gradients.get('g', spec({ fillPaint })))
    expect(picture.at(-49, 0)[0]).toBeGreaterThan(245)
    expect(Math.abs(picture.at(0, 0)[0]! - 128)).toBeLessThan(4)
    expect(picture.at(49, 0)[2]).toBeGreaterThan(245)
  })

  it('are rounded as far as they can be, and leave room for mitred strokes', () => {
    const pill = readRaster(gradients.get('p', spec({ cornerRadius: 1000 })))
    expect([pill.alpha(-48, -18), pill.alpha(-31, -18), pill.alpha(-49, 0)]).toEqual([0, 255, 255])
    const outside = spec({ strokeWidth: 10, join: 'miter', strokePosition: 'outside' })
    expect(gradients.get('o', outside)?.width).toBe(100 + 2 * 17)
    const ellipse = readRaster(gradients.get('e', spec({ kind: 'ellipse' })))
    expect([ellipse.alpha(-48, 0), ellipse.alpha(0, -18), ellipse.alpha(-40, -15)]).toEqual([255, 255, 0])
  })

  it('begin at the top, where trims begin', () => {
    const firstHalf = { fill: CLEAR, strokeWidth: 4, cap: 'butt' as const, extras: extras({ trimEnd: 50 }) }
    for (const kind of ['rectangle', 'ellipse', 'polygon', 'star'] as const) {
      const half = readRaster(gradients.get('h', spec({ ...firstHalf, kind })))
      const isInked = (x: number) => [-20, -19, -18, -17, -16, -15, -14, -13].some((y) => half.alpha(x, y) > 127)
      expect([kind, isInked(3), isInked(-5)]).toEqual([kind, true, false])
    }
  })
})

it('cuts the slices of a pie straight across, so that they meet', () => {
  const pie = { kind: 'ellipse' as const, w: 80, h: 80, fill: CLEAR, strokeWidth: 80, cap: 'butt' as const }
  const atTop = (changes: Partial<StrokeExtras>) => {
    const slice = readRaster(gradients.get('pie', spec({ ...pie, extras: extras(changes) })))
    return [-2, 1].map((x) => slice.alpha(x, -77))
  }
  expect([atTop({ trimEnd: 35 }), atTop({ trimStart: 85 })]).toEqual([
    [0, 255],
    [255, 0],
  ])
})

describe('a large curve', () => {
  const loop: PathValue = {
    closed: false,
    vertices: [
      { p: { x: 0, y: 0 }, in: { x: 0, y: 0 }, out: { x: 700, y: -600 } },
      { p: { x: 20, y: 0 }, in: { x: -700, y: -600 }, out: { x: 0, y: 0 } },
    ],
  }
  const path = (more: Partial<ShapeRasterInput>) => paint(stroked(loop, more))
  const round = { w: 900, h: 900, cornerRadius: 450, fill: CLEAR, strokeWidth: 10 }
  const rectangle = (more: Partial<ShapeRasterInput>) => readRaster(gradients.get('r', spec({ ...round, ...more })))
  const alongPath = { type: 'path' as const, stops: gradient(RED, BLUE) }

  it.each([
    ['trimmed', path, { extras: extras({ trimEnd: 99 }) }],
    ['with a gradient along it', path, { strokePaint: alongPath }],
    ['as the corner of a trimmed rectangle', rectangle, { extras: extras({ trimEnd: 99 }) }],
  ])('keeps its shape %s', (_name, draw, changes) => {
    const [whole, changed] = [draw({}), draw(changes)]
    let worst = 0
    for (let y = -454; y < -100; y++) {
      for (let x = 30; x < 200; x++) worst = Math.max(worst, Math.abs(whole.alpha(x, y) - changed.alpha(x, y)))
    }
    expect(worst).toBeLessThan(160)
  })
})
