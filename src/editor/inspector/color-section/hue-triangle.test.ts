import { expect, it } from 'vitest'
import { onCircle, pickOnWheel, trianglePoint, wheelPartAt } from './hue-triangle.ts'

it('finds the colours of the wheel again where it shows them', () => {
  for (const hsb of [
    { h: 210, s: 0.3, b: 0.8 },
    { h: 10, s: 1, b: 0.25 },
  ]) {
    const picked = pickOnWheel('triangle', trianglePoint(hsb), hsb)
    expect(picked.s).toBeCloseTo(hsb.s)
    expect(picked.b).toBeCloseTo(hsb.b)
  }
  expect(pickOnWheel('ring', onCircle(-90, 0.9), { h: 0, s: 0.5, b: 0.5 })).toEqual({ h: 270, s: 0.5, b: 0.5 })
})

it('holds the ring outside the triangle only, and brings points beside the triangle onto it', () => {
  expect(wheelPartAt(onCircle(60, 0.85), 0)).toBe('ring')
  expect(wheelPartAt(onCircle(60, 0.79), 0)).toBe('triangle')
  expect(wheelPartAt({ x: 1, y: 1 }, 0)).toBeNull()
  // Between the pure hue and white, far from black.
  expect(pickOnWheel('triangle', onCircle(60, 0.79), { h: 0, s: 0, b: 0 })).toMatchObject({ h: 0, b: 1 })
})
