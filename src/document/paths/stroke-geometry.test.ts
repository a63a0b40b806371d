import { describe, expect, it } from 'vitest'
import type { Vec2 } from '../records/value-types.ts'
import {
  DEFAULT_STROKE_EXTRAS,
  dashPolyline,
  maxMiterRatio,
  remapTaperFraction,
  taperWidthAt,
  trimPolyline,
  type StrokeExtras,
} from './stroke-geometry.ts'

const line: Vec2[] = [
  { x: 0, y: 0 },
  { x: 40, y: 0 },
  { x: 100, y: 0 },
]
const square: Vec2[] = [
  { x: 0, y: 0 },
  { x: 10, y: 0 },
  { x: 10, y: 10 },
  { x: 0, y: 10 },
]
const extras = (values: Partial<StrokeExtras>): StrokeExtras => ({ ...DEFAULT_STROKE_EXTRAS, ...values })

describe('trims', () => {
  const spans = (values: Partial<StrokeExtras>) =>
    trimPolyline(line, false, extras(values)).map(({ points }) => points.map((point) => Math.round(point.x)))

  it.each([
    ['part of a line', { trimStart: 20, trimEnd: 80 }, [[20, 40, 80]]],
    ['the same with its ends crossed', { trimStart: 80, trimEnd: 20 }, [[20, 40, 80]]],
    ['the second half, moved half way along', { trimEnd: 50, trimOffset: 180 }, [[50, 100]]],
    [
      'both ends, moved past the end',
      { trimStart: 50, trimEnd: 90, trimOffset: 72 },
      [
        [70, 100],
        [0, 10],
      ],
    ],
    [
      'the same again after whole turns back',
      { trimStart: 50, trimEnd: 90, trimOffset: 72 - 720 },
      [
        [70, 100],
        [0, 10],
      ],
    ],
    ['everything, wherever it starts', { trimOffset: 90 }, [[0, 40, 100]]],
    ['nothing', { trimStart: 50, trimEnd: 50 }, []],
  ])('leave %s', (_, values, expected) => {
    expect(spans(values)).toEqual(expected)
  })

  it('pass the first point of a closed line in one piece', () => {
    const [piece, ...others] = trimPolyline(square, true, extras({ trimEnd: 50, trimOffset: 270 }))
    expect(others).toEqual([])
    expect(piece).toEqual({
      start: 0.75,
      end: 1.25,
      points: [
        { x: 0, y: 10 },
        { x: 0, y: 0 },
        { x: 10, y: 0 },
      ],
    })
  })
})

describe('dashes', () => {
  const dashes = (values: Partial<StrokeExtras>) =>
    dashPolyline(line, false, extras(values)).map(({ points }) => [points[0]!.x, points[points.length - 1]!.x])

  it('grow where there would be millions, and keep their share of the line', () => {
    const pieces = dashPolyline([line[0]!, { x: 1e7, y: 0 }], false, extras({ dash: 1, dashGap: 3 }))
    expect(pieces.length).toBeLessThan(100_000)
    expect(pieces.reduce((sum, { start, end }) => sum + end - start, 0)).toBeCloseTo(0.25)
  })

  it('take a gap as long as the dash when there is none, and move forward with the offset', () => {
    expect(dashes({ dash: 30 })).toEqual([
      [0, 30],
      [60, 90],
    ])
    expect(dashes({ dash: 30, dashOffset: 5 })).toEqual([
      [5, 35],
      [65, 95],
    ])
    expect(dashes({ dash: 30, dashGap: 20, dashOffset: -10 })).toEqual([
      [0, 20],
      [40, 70],
      [90, 100],
    ])
  })

  it('follow corners and keep their place along the line', () => {
    const pieces = dashPolyline(square, true, extras({ dash: 15, dashGap: 5 }))
    expect(pieces).toEqual([
      { start: 0, end: 0.375, points: [square[0], square[1], { x: 10, y: 5 }] },
      { start: 0.5, end: 0.875, points: [square[2], square[3], { x: 0, y: 5 }] },
    ])
  })
})

describe('tapers', () => {
  it('share the length when they overlap, and ease towards the tip', () => {
    const both = extras({ taperStart: 70, taperEnd: 70 })
    expect([0, 0.25, 0.5, 0.75, 1].map((f) => taperWidthAt(f, both))).toEqual([0, 0.5, 1, 0.5, 0])
    expect(taperWidthAt(0, extras({ taperStart: 50, taperStartWidth: 40 }))).toBeCloseTo(0.4, 9)
    expect(taperWidthAt(0.25, extras({ taperStart: 50, taperStartEase: 100 }))).toBeCloseTo(0.5 ** 0.25038, 4)
  })

  it('go on where a wrapped trim passes the first point', () => {
    expect(taperWidthAt(1.25, extras({ taperStart: 50 }))).toBe(0.5)
    expect(taperWidthAt(2, extras({ taperEnd: 50 }))).toBe(0)
    expect(remapTaperFraction(0.5, 0.2, 0.6, 0, 0.8)).toBeCloseTo(0.5, 9)
    expect(remapTaperFraction(0.5, 0.2, 0.6, 0.3, 0.3)).toBe(0)
  })
})

it('measures how far mitred corners reach', () => {
  expect(maxMiterRatio(square, true)).toBeCloseTo(Math.SQRT2, 9)
  expect(maxMiterRatio(line, false)).toBe(1)
  const spike = [line[0]!, line[2]!, { x: 0, y: 0.1 }]
  expect(maxMiterRatio(spike, false)).toBe(64)
})
