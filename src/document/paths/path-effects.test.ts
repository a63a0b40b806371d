import { describe, expect, it } from 'vitest'
import type { Contour, PathValue, Vec2 } from '../records/value-types.ts'
import { cubicArcLength, contourCubics } from './bezier.ts'
import { flattenContour } from './flatten.ts'
import { applyPathEffect } from './path-effects.ts'
import { cornerVertex, listContours, pathVertices } from './path-model.ts'
import { primitiveShapePath } from './primitive-shapes.ts'
import { fillRegions, regionArea } from './regions.ts'

const origin = { x: 0, y: 0 }
const square = primitiveShapePath('rectangle', origin, { x: 100, y: 100 })
const line = (length: number): PathValue => ({ closed: false, vertices: [cornerVertex(0, 0), cornerVertex(length, 0)] })
const signChanges = (values: number[]) =>
  values.filter((value, i) => i > 0 && Math.sign(value) !== Math.sign(values[i - 1]!)).length
const near = (point: Vec2, x: number, y: number) => {
  expect(point.x).toBeCloseTo(x, 4)
  expect(point.y).toBeCloseTo(y, 4)
}

describe('path effects', () => {
  it('answer the very same path when they have nothing to do', () => {
    const idle = { amount: 0, angle: 0, radius: 0 }
    const ids = ['inflate', 'offset-path', 'swiggle', 'wave-path', 'twist', 'round-corners']
    for (const id of ids) expect(applyPathEffect(square, id, idle)).toBe(square)
    for (const id of ['particle-emitter', 'constructor'])
      expect(applyPathEffect(square, id, { amount: 9 })).toBe(square)
  })

  it('round corners by as much as the edges allow', () => {
    const rounded = applyPathEffect(square, 'round-corners', { radius: 10 })
    expect(rounded.vertices).toHaveLength(8)
    near(rounded.vertices[0]!.p, -50, -40)
    near(rounded.vertices[1]!.p, -40, -50)
    expect(rounded.vertices[0]!.out.y).toBeCloseTo((-10 * Math.SQRT2) / (3 * Math.cos(Math.PI / 8) ** 2), 6)
    expect(regionArea(fillRegions(rounded))).toBeCloseTo(10000 - (4 - Math.PI) * 100, -1)
    near(applyPathEffect(square, 'round-corners', { radius: 80 }).vertices[1]!.p, 0, -50)

    const open = applyPathEffect({ ...square, closed: false }, 'round-corners', { radius: 10 })
    expect(open.vertices).toHaveLength(6)
    near(open.vertices[0]!.p, -50, -50)
  })

  it('inflate away from the middle, and holes the other way', () => {
    const inflated = applyPathEffect(square, 'inflate', { amount: 100 })
    expect(inflated.vertices[0]!.out).toEqual({ x: -50, y: -50 })
    const inner = primitiveShapePath('rectangle', origin, { x: 20, y: 20 })
    const ring: PathValue = { ...square, subpaths: [inner], fillRule: 'evenodd' }
    expect(applyPathEffect(ring, 'inflate', { amount: 50 }).subpaths![0]!.vertices[0]!.out).toEqual({ x: 5, y: 5 })
  })

  it('twist the farthest point by the whole angle and leave the centre in place', () => {
    const path: PathValue = { closed: false, vertices: [cornerVertex(0, 0), cornerVertex(100, 0)] }
    const twisted = applyPathEffect(path, 'twist', { angle: 90, center: origin }).vertices
    near(twisted[0]!.p, 0, 0)
    near(twisted[twisted.length - 1]!.p, 0, 100)
    // A spiral r = 100 · 2φ/π
    const middle = twisted[Math.floor(twisted.length / 2)]!.p
    expect(Math.hypot(middle.x, middle.y)).toBeCloseTo((100 * Math.atan2(middle.y, middle.x) * 2) / Math.PI, 6)
    expect(applyPathEffect(square, 'twist', { angle: 90 }).vertices).toHaveLength(24)
  })

  it('wave in whole cycles round closed contours', () => {
    const waved = applyPathEffect(square, 'wave-path', { amount: 5, wavelength: 40 })
    const heights = waved.vertices.map(({ p }) => Math.max(Math.abs(p.x), Math.abs(p.y)) - 50)
    expect(signChanges(heights.filter((height) => Math.abs(height) > 0.5))).toBe(19)
    const open = applyPathEffect(line(100), 'wave-path', { amount: 5, wavelength: 40 }).vertices
    expect(signChanges(open.map(({ p }) => p.y).filter((y) => Math.abs(y) > 0.5))).toBe(4)
  })

  it('turn waves evenly round a corner while their phase runs', () => {
    const steps = Array.from({ length: 40 }, (_unused, step) => {
      const settings = { amount: 5, wavelength: 40, phase: ((step + 0.5) * 360) / 16 / 40 }
      return applyPathEffect(square, 'wave-path', settings).vertices.map(({ p }) => p)
    })
    const moves = steps
      .slice(1)
      .flatMap((points, before) =>
        points.map(({ x, y }, i) => Math.hypot(x - steps[before]![i]!.x, y - steps[before]![i]!.y)),
      )
    expect(Math.max(...moves)).toBeLessThan(0.5)
  })

  it('wave a ring on both its contours in the same sense, whichever way they run', () => {
    const inner = primitiveShapePath('ellipse', origin, { x: 40, y: 40 })
    const outer = primitiveShapePath('ellipse', origin, { x: 100, y: 100 })
    const reversed: Contour = {
      closed: true,
      vertices: inner.vertices.toReversed().map((v) => ({ p: v.p, in: v.out, out: v.in })),
    }
    const areaOf = (subpath: Contour) => {
      const settings = { amount: 3, wavelength: 1e6, shape: 1 }
      return regionArea(
        fillRegions(applyPathEffect({ ...outer, subpaths: [subpath], fillRule: 'evenodd' }, 'wave-path', settings)),
      )
    }
    expect(areaOf(inner)).toBeCloseTo(areaOf(reversed), -1)
  })

  it('give square waves upright flanks, also at the start of a closed contour', () => {
    const circle = primitiveShapePath('ellipse', origin, { x: 100, y: 100 })
    const { vertices } = applyPathEffect(circle, 'wave-path', { amount: 5, wavelength: 40, shape: 1 })
    const flanks = vertices.filter(({ p }, i) => {
      const next = vertices[(i + 1) % vertices.length]!.p
      if (Math.abs(Math.hypot(next.x, next.y) - Math.hypot(p.x, p.y)) < 9) return false
      expect(Math.abs(p.x * next.y - p.y * next.x)).toBeLessThan(20)
      return true
    })
    expect(flanks).toHaveLength(16)
  })

  it('swiggle every contour its own way, the same way each time', () => {
    const two: PathValue = { ...line(300), subpaths: [line(300)] }
    const settings = { amount: 10, detail: 3, seed: 4 }
    const swiggled = applyPathEffect(two, 'swiggle', settings)
    const [first, second] = listContours(swiggled).map((contour) => contour.vertices.map(({ p }) => p.y))
    expect(first).not.toEqual(second)
    expect(Math.max(...first!.map(Math.abs))).toBeGreaterThan(2)
    expect(pathVertices(swiggled).every(({ p }) => Math.abs(p.y) <= 10)).toBe(true)
    expect(applyPathEffect(two, 'swiggle', settings)).toEqual(swiggled)
  })

  it('swiggle closed contours without a seam', () => {
    const circle = primitiveShapePath('ellipse', origin, { x: 200, y: 200 })
    const { vertices } = applyPathEffect(circle, 'swiggle', { amount: 20, detail: 2 })
    const radii = vertices.map(({ p }) => Math.hypot(p.x, p.y))
    const jumps = radii.map((radius, i) => Math.abs(radius - radii[(i + 1) % radii.length]!))
    expect(jumps.at(-1)!).toBeLessThan(1.5 * Math.max(...jumps.slice(0, -1)))
    const lengths = contourCubics({ closed: true, vertices }).map((cubic) => cubicArcLength(cubic))
    expect(Math.max(...lengths)).toBeLessThan(20)
  })

  it('swiggle a contour that grows without a step', () => {
    const shifts = Array.from({ length: 200 }, (_, frame) => {
      const size = 150 + 0.1 * frame
      const circle = primitiveShapePath('ellipse', origin, { x: size, y: size })
      const { vertices } = applyPathEffect(circle, 'swiggle', { amount: 12, detail: 3 })
      const { x, y } = vertices[vertices.length / 2]!.p
      return Math.hypot(x, y) - size / 2
    })
    expect(Math.max(...shifts)).toBeGreaterThan(2)
    const steps = shifts.slice(1).map((shift, frame) => Math.abs(shift - shifts[frame]!))
    expect(Math.max(...steps)).toBeLessThan(1)
  })
})

it('twists a line through the centre into a spiral, however many turns it has', () => {
  const line = { closed: false, vertices: [cornerVertex(-200, 0), cornerVertex(200, 0)] }
  for (const { x, y } of flattenContour(applyPathEffect(line, 'twist', { angle: 1440 }), 4)) {
    const [radius, turn] = [Math.hypot(x, y), (Math.hypot(x, y) / 200) * 8 * Math.PI]
    // Pixels beside either arm.
    expect(Math.abs(y * Math.cos(turn) - x * Math.sin(turn))).toBeLessThan(0.5 + 0.1 * radius)
  }
})
