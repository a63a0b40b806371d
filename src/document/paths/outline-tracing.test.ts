import { describe, expect, it } from 'vitest'
import type { Vec2 } from '../records/value-types.ts'
import { type AlphaField, traceAlphaContours } from './alpha-contours.ts'
import { contourCubics, cubicPoint } from './bezier.ts'
import { fitBezierToPolyline } from './polyline-fitting.ts'

function field(...rows: string[]): AlphaField {
  const data = Float32Array.from(rows.join(''), Number)
  return { data, width: rows[0]!.length, height: rows.length }
}

const area = (points: readonly Vec2[]) =>
  points.reduce((sum, { x, y }, index) => {
    const next = points[(index + 1) % points.length]!
    return sum + (x * next.y - next.x * y) / 2
  }, 0)

describe('contours of a field', () => {
  it('lie where it crosses the threshold, outer ones clockwise and holes the other way', () => {
    expect(traceAlphaContours(field('000', '010', '000')).map(area)).toEqual([0.5])
    const ring = field('0000000', '0111110', '0111110', '0110110', '0111110', '0111110', '0000000')
    expect(traceAlphaContours(ring).map(area)).toEqual([24.5, -0.5])
    expect(traceAlphaContours(ring, { minPoints: 12 }).map(area)).toEqual([24.5])
    const slope = { data: Float32Array.of(0, 1, 2, 3), width: 4, height: 1 }
    const xs = traceAlphaContours(slope, { threshold: 1.25 })[0]!.map(({ x }) => x)
    expect(Math.min(...xs)).toBeCloseTo(1.25)
    expect(traceAlphaContours(field('000', '000'))).toEqual([])
  })

  it('join pixels that touch at a corner when the middle is inside', () => {
    const saddle = field('10', '01')
    expect([0.4, 0.6].map((threshold) => traceAlphaContours(saddle, { threshold }).length)).toEqual([1, 2])
  })
})

describe('curves along a traced outline', () => {
  it('keep the corners of a square', () => {
    const rows = Array.from({ length: 12 }, (_, y) => (y >= 2 && y < 10 ? '001111111100' : '000000000000'))
    const vertices = fitBezierToPolyline(traceAlphaContours(field(...rows))[0]!, true)
    const corners = vertices.map(({ p }) => `${p.x.toFixed(3)} ${p.y.toFixed(3)}`).toSorted()
    expect(corners).toEqual(['1.500 1.500', '1.500 9.500', '9.500 1.500', '9.500 9.500'])
    expect(vertices.every(({ in: into, out }) => Math.hypot(into.x, into.y, out.x, out.y) === 0)).toBe(true)
  })

  it('are few and smooth round a disc', () => {
    const data = Float32Array.from({ length: 80 * 80 }, (_, k) =>
      Math.min(1, Math.max(0, 30.5 - Math.hypot((k % 80) - 40, Math.floor(k / 80) - 40))),
    )
    const vertices = fitBezierToPolyline(traceAlphaContours({ data, width: 80, height: 80 })[0]!, true)
    expect(vertices.length).toBeLessThan(12)
    for (const { in: into, out } of vertices) {
      const turn = Math.atan2(into.x * out.y - into.y * out.x, -(into.x * out.x + into.y * out.y))
      expect(Math.abs(turn)).toBeLessThan(1e-6)
    }
    for (const cubic of contourCubics({ closed: true, vertices })) {
      const { x, y } = cubicPoint(cubic, 0.37)
      expect(Math.abs(Math.hypot(x - 40, y - 40) - 30)).toBeLessThan(0.6)
    }
  })

  it.each([
    ['a button', 300, 120, 24],
    ['a pill', 420, 34, 17],
    ['a bar', 200, 3, 0],
    ['a box with slightly round corners', 60, 50, 6],
  ])('lie within the tolerance along the sides of %s', (_name, width, height, radius) => {
    const beyond = (x: number, y: number) => {
      const [dx, dy] = [Math.abs(x - 220) - width / 2 + radius, Math.abs(y - 70) - height / 2 + radius]
      return Math.hypot(Math.max(dx, 0), Math.max(dy, 0)) + Math.min(0, Math.max(dx, dy)) - radius
    }
    const data = Float32Array.from({ length: 440 * 140 }, (_, k) =>
      Math.min(1, Math.max(0, 0.5 - beyond(k % 440, Math.floor(k / 440)))),
    )
    const line = traceAlphaContours({ data, width: 440, height: 140 })[0]!
    const vertices = fitBezierToPolyline(line, true, { tolerance: 1.1, cornerWindow: 4, cornerAngle: 55 })
    const curve = contourCubics({ closed: true, vertices }).flatMap((cubic) =>
      Array.from({ length: 50 }, (_, k) => cubicPoint(cubic, k / 50)),
    )
    expect(Math.max(...curve.map(({ x, y }) => Math.abs(beyond(x, y))))).toBeLessThan(1.2)
    expect(vertices.length).toBeLessThan(17)
  })

  it('end where an open line ends, and need two points', () => {
    const line = [0, 1, 2, 3, 4, 5, 6].map((x) => ({ x, y: x > 3 ? x - 3 : 0 }))
    const vertices = fitBezierToPolyline(line, false, { cornerAngle: 30 })
    expect([vertices[0]!.p, vertices.at(-1)!.p]).toEqual([line[0], line[6]])
    expect(fitBezierToPolyline([line[0]!, line[0]!], true)).toEqual([])
    expect(fitBezierToPolyline(line.slice(0, 2), true)).toHaveLength(2)
  })
})
