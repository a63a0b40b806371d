/*
 * Checks gradients at single positions and as baked lists of stops. A small builder makes stops
 * that alternate between opaque red and transparent blue, so a blend shows in the alpha as well as
 * in the colour.
 */
import { describe, expect, it } from 'vitest'
import type { Gradient } from '../records/value-types.ts'
import { bakeGradientStops, gradientColorAt, gradientModeCode } from './gradients.ts'

const RED = { r: 1, g: 0, b: 0, a: 1 }
const BLUE = { r: 0, g: 0, b: 1, a: 0 }

function gradient(colorSpace: string, interpolation: string, positions = [0, 1]): Gradient {
  // Positions are taken as given, even out of order, which the baking test uses.
  return positions.map((pos, i) => ({ pos, color: i % 2 ? BLUE : RED, colorSpace, interpolation }))
}

describe('the colour between two stops', () => {
  it.each([
    ['rgb', 'linear', 0, { r: 0.75, g: 0, b: 0.25, a: 0.75 }],
    // A quarter eased: 3/16 - 2/64.
    ['rgb', 'ease', 1, { r: 0.84375, g: 0, b: 0.15625, a: 0.84375 }],
    ['rgb', 'constant', 2, RED],
    // From 0° to -120°, so at -30°: through magenta, not through green.
    ['hsv', 'linear', 3, { r: 1, g: 0, b: 0.5, a: 0.75 }],
  ])('is made in %s, %s', (space, interpolation, mode, expected) => {
    const stops = gradient(space, interpolation)
    expect(gradientModeCode(stops)).toBe(mode)
    const color = gradientColorAt(stops, 0.25)
    // Compared to nine decimals, since the way through hue and back can leave rounding errors.
    for (const channel of ['r', 'g', 'b', 'a'] as const) expect(color[channel]).toBeCloseTo(expected[channel], 9)
  })

  it('changes exactly at a stop when it is constant, and goes on beyond the last', () => {
    const stops = gradient('rgb', 'constant', [0, 0.5, 1])
    expect([0.4999, 0.5, 2].map((pos) => gradientColorAt(stops, pos))).toEqual([RED, BLUE, RED])
    expect(gradientColorAt([], 0.5)).toEqual({ r: 0, g: 0, b: 0, a: 1 })
  })

  it('keeps the hue of a colour that fades to grey', () => {
    const gray = { r: 0.5, g: 0.5, b: 0.5, a: 1 }
    const stops = [RED, gray].map((color, pos) => ({ pos, color, colorSpace: 'hsv' }))
    // Red has saturation 1 and value 1, the grey 0 and 0.5. Halfway that is 0.5 and 0.75, so green
    // and blue are 0.75 − 0.375.
    expect(gradientColorAt(stops, 0.5)).toEqual({ r: 0.75, g: 0.375, b: 0.375, a: 1 })
  })
})

it('bakes what an even blend can not show into further stops', () => {
  // Red sits at 1 and blue at 0, so an even gradient is only sorted.
  const even = gradient('rgb', 'linear', [1, 0])
  expect(bakeGradientStops(even)).toEqual([even[1], even[0]])
  // The two stops themselves and 31 steps between them.
  expect(bakeGradientStops(gradient('rgb', 'ease'))).toHaveLength(33)
  // A hard change takes two stops at one position, the old colour before the new one.
  const hard = bakeGradientStops(gradient('rgb', 'constant', [0, 0.4, 1]))
  expect(hard.map(({ pos, color }) => [pos, color.r])).toEqual([
    [0, 1],
    [0.4, 1],
    [0.4, 0],
    [1, 0],
    [1, 1],
  ])
})
