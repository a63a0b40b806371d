/*
 * Checks which range a path has and how values and whole keyframe curves are brought into it. The
 * first part asks propertyRange for built-in paths and for controls defined on the layer, the
 * middle clamps single values, and the last fits curves with clampKeyframesToRange. The curve
 * tests change a property in place and then sample its interpolation, because keys inside the
 * range don't keep the curve between them inside.
 */
import { describe, expect, it } from 'vitest'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { clampKeyframesToRange } from '../evaluation/keyframe-range-fit.ts'
import { createComposition, createLayer } from '../layers/layer-factory.ts'
import type { AnimatedProperty, Keyframe } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { clampToRange, clampValueToRange, propertyRange } from './property-ranges.ts'

describe('propertyRange', () => {
  // Modifier settings go by the last part of the path whatever property they belong to, and an
  // effect that isn't on the layer has no limits.
  it.each([
    ['transform.rotation', {}],
    ['transform.rotation.mod.m.amplitude', { min: 0 }],
    ['transform.opacity.mod.m.multiplier', { decimals: 6 }],
    ['props.precomp.volume', { min: -60, max: 60 }],
    ['props.precomp.timeRemap', { min: 0 }],
    ['props.precomp.timeOffset', {}],
    ['props.shape.points', { min: 3, max: 24, integer: true }],
    ['effects.gone.amount', {}],
  ])('of %s', (path, expected) => {
    expect(propertyRange(createLayer('precomp', createComposition()), path)).toEqual(expected)
  })

  it('takes the bounds of a control that the user defined, and keeps the decimals of a ratio', () => {
    const layer = createLayer('solid', createComposition())
    const whole = { id: 'c', name: 'C', type: 'number' as const, min: 2, max: 9, integer: true, limitRange: true }
    const ratio = { id: 'r', name: 'R', type: 'number' as const, min: 0, max: 1 }
    // The bounds come from pseudoParams on the instance. The whole number gets no decimals, while
    // the ratio gets 6, as formulas may use it as a factor.
    layer.effects.push({ id: 'f', effectId: 'pseudo-effect', enabled: true, params: {}, pseudoParams: [whole, ratio] })
    expect(propertyRange(layer, 'effects.f.c')).toEqual({ min: 2, max: 9, integer: true })
    expect(propertyRange(layer, 'effects.f.r')).toEqual({ min: 0, max: 1, decimals: 6 })
  })
})

it('clamps numbers, to whole ones where only these are allowed', () => {
  // Whole numbers within 0.5 to 6.5 run from 1 to 6, so 7 becomes 6, not 6.5 or a rounded 7. With
  // rounding turned off the bound itself, 6.5, is returned.
  const halves = { min: 0.5, max: 6.5, integer: true }
  // Halves round upwards, so 2.5 gives 3 and -2.5 gives -2. NaN counts as 0 and is then raised to
  // the minimum of 3. Infinity is cut only where there is a maximum.
  expect([
    clampToRange(2.5, { min: 0, max: 5, integer: true }),
    clampToRange(-2.5, { integer: true }),
    clampToRange(7, halves),
    clampToRange(7, halves, false),
    clampToRange(NaN, { min: 3 }),
    clampToRange(Infinity, { min: 0 }),
    clampToRange(Infinity, { max: 24 }),
  ]).toEqual([3, -2, 6, 6.5, 3, Infinity, 24])
  // Channels are held between 0 and 1 even though the range passed in allows 100.
  expect(clampValueToRange({ r: 2, g: -1, b: 0.5, a: 1 }, { max: 100 })).toEqual({ r: 1, g: 0, b: 0.5, a: 1 })
})

describe('clampKeyframesToRange', () => {
  const bezier = { easing: 'bezier' as const, handleMode: 'aligned' as const }
  // Places the keys one time unit apart, starting at 0, unless a key brings its own time. The copy
  // is shallow, so handles passed in are the same objects on the keyframe.
  function keyed(...keys: (Partial<Keyframe> & { value: PropertyValue })[]): AnimatedProperty {
    return { value: 0, keyframes: keys.map((key, i) => ({ id: `k${i}`, time: i, easing: 'bezier', ...key })) }
  }
  // Samples 4000 steps between neighbouring keys, both ends included, and relies on the spacing
  // that keyed gives. For vectors, read picks the component to measure.
  function extremesOf(property: AnimatedProperty, read = (value: PropertyValue) => value as number) {
    const { length } = property.keyframes
    const values = Array.from({ length: 4000 * (length - 1) + 1 }, (_, i) =>
      read(interpolateKeyframes(property, i / 4000)),
    )
    return [Math.min(...values), Math.max(...values)]
  }

  it('pulls overshooting handles back until the peak touches the limit', () => {
    const property = keyed({ value: 0, outHandle: { x: 0.3, y: 0 } }, { value: 100, inHandle: { x: 0.5, y: 2 } })
    // Makes sure that the curve really overshoots at first; otherwise the check after clamping
    // would prove nothing.
    expect(extremesOf(property)[1]).toBeGreaterThan(110)
    clampKeyframesToRange(property, { min: 0, max: 100 })
    // The curve 3·y·s²·(1 - s) + s³ has its only inner extreme at or below 1 as long as y is at most 1.
    expect(property.keyframes[1]!.inHandle!.y).toBeCloseTo(1, 6)
    expect(extremesOf(property)[1]).toBeLessThanOrEqual(100 + 1e-9)
  })

  it('leaves room where the key itself lies below the limit', () => {
    // The key sits at 80, so the curve may rise above it by 20. The peak should end at the limit
    // and not be flattened down to the key.
    const property = keyed({ value: 0, outHandle: { x: 0.3, y: 0 } }, { value: 80, inHandle: { x: 0.5, y: 3 } })
    clampKeyframesToRange(property, { min: 0, max: 100 })
    expect(extremesOf(property)[1]).toBeCloseTo(100, 4)
  })

  it('flattens both handles of an aligned key by the same share', () => {
    const inHandle = { x: 0.6, y: 1.6 }
    const outHandle = { x: 0.4, y: -0.6 }
    const property = keyed(
      { value: 0, outHandle: { x: 0.3, y: 0 } },
      { ...bezier, value: 100, inHandle, outHandle },
      { value: 0, inHandle: { x: 0.7, y: 1 } },
    )
    clampKeyframesToRange(property, { min: 0, max: 100 })
    // The incoming handle started 0.6 beyond the key's value, and share is the part of that which
    // is left. If it ended at 1.3, the share would be 0.5 and the outgoing handle -0.3, which
    // keeps the two in line.
    const share = (inHandle.y - 1) / 0.6
    expect(outHandle.y).toBeCloseTo(-0.6 * share, 9)
    expect(extremesOf(property)[1]).toBeLessThanOrEqual(100 + 1e-9)
  })

  it('keeps a curved way within the range, and its timing from leaving the way', () => {
    // Both keys lie above 16, but the spatial handle pulls x far to the left of 20, and the timing
    // handle of -0.5 would run back beyond the start of the way.
    const property = keyed(
      { value: { x: 20, y: 20 }, spatialOut: { x: -60, y: 30 }, outHandle: { x: 0.3, y: -0.5 } },
      { value: { x: 40, y: 20 }, spatialIn: { x: 0, y: 0 }, inHandle: { x: 0.7, y: 1 } },
    )
    clampKeyframesToRange(property, { min: 16 })
    const [first] = property.keyframes
    expect(first!.outHandle!.y).toBe(0)
    // Only x went below the minimum, so the y of the handle stays as it was.
    expect(first!.spatialOut!.y).toBe(30)
    expect(extremesOf(property, (value) => (value as { x: number }).x)[0]).toBeCloseTo(16, 2)
  })

  it('rounds values alone when only whole numbers are asked for', () => {
    // Without bounds there is no peak to limit: the values round to 1 and 3 and the steep y of 5
    // stays, but the handle's x is still brought from 2 to 1.
    const property = keyed({ value: 1.4, outHandle: { x: 2, y: 5 } }, { value: 2.5, inHandle: { x: 0.5, y: -3 } })
    clampKeyframesToRange(property, { integer: true })
    expect(property.keyframes.map(({ value }) => value)).toEqual([1, 3])
    expect(property.keyframes[0]!.outHandle).toEqual({ x: 1, y: 5 })
  })
})
