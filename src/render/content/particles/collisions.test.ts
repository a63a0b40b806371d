import { describe, expect, it } from 'vitest'
import { collideParticle, type ParticleStep } from './collisions.ts'
import type { ParticleCollider } from './particle-types.ts'
import { sweepColliders } from './swept-colliders.ts'

function collider(points: number[], changes: Partial<ParticleCollider> = {}): ParticleCollider {
  const xs = points.filter((_value, index) => index % 2 === 0)
  const ys = points.filter((_value, index) => index % 2 === 1)
  const bounds = { minX: Math.min(...xs), minY: Math.min(...ys), maxX: Math.max(...xs), maxY: Math.max(...ys) }
  return { id: 'wall', points: Float64Array.from(points), closed: false, outlineOnly: false, ...bounds, ...changes }
}

/** Moves for a second from a place by its velocity. */
function move(
  [startX, startY, vx, vy]: [number, number, number, number],
  start: ParticleCollider,
  end = start,
  surface = { bounce: 1, grip: 1 },
): number[] {
  const step: ParticleStep = { startX, startY, x: startX + vx, y: startY + vy, vx, vy }
  collideParticle(sweepColliders([start], [end]), step, surface, 1)
  return [step.x, step.y, step.vx, step.vy].map((value) => Math.round(value * 1000) / 1000)
}

const wallAt = (x: number) => collider([x, -100, x, 100])
const square = [-10, -10, 10, -10, 10, 10, -10, 10]

describe('a particle', () => {
  it('bounces off a line, whichever side it comes from', () => {
    // Six pixels there, then four back from 0.05 before it.
    expect(move([4, 0, 10, 5], wallAt(10))).toEqual([5.95, 5, -10, 5])
    expect(move([16, 0, -10, 5], wallAt(10))).toEqual([14.05, 5, 10, 5])
    expect(move([4, 0, 10, 200], wallAt(10))).toEqual([14, 200, 10, 200])
  })

  it('slides along when nothing bounces back, and sticks to what is rough', () => {
    expect(move([5, 0, 10, 8], wallAt(10), wallAt(10), { bounce: 0, grip: 1 })).toEqual([9.95, 8, 0, 8])
    expect(move([5, 0, 10, 8], wallAt(10), wallAt(10), { bounce: 0, grip: 0 })).toEqual([9.95, 4, 0, 0])
  })

  it('is hit by what moves itself, and takes up its speed', () => {
    // The wall comes from 20 to 0 and meets it at 10, after half of the time.
    expect(move([10, 0, 0, 0], wallAt(20), wallAt(0))).toEqual([-10.05, 0, -40, 0])
    const other = { ...wallAt(0), points: Float64Array.from([0, -100, 0, 0, 0, 100]) }
    expect(move([10, 0, 0, 0], wallAt(20), other)).toEqual([10, 0, 0, 0])
  })

  it('is put outside when it is within something', () => {
    expect(move([7, 1, 0, 0], collider(square, { closed: true }))).toEqual([10.05, 1, 0, 0])
    expect(move([7, 1, 0, 0], collider(square))).toEqual([7, 1, 0, 0])
  })

  it('leaves the outline on which it is born, and meets it again from within', () => {
    const outline = collider(square, { closed: true, outlineOnly: true })
    expect(move([10, 0, 5, 0], outline)).toEqual([15, 0, 5, 0])
    expect(move([10, 0, -5, 0], outline)).toEqual([5, 0, -5, 0])
    expect(move([5, 0, 10, 0], outline)).toEqual([4.95, 0, -10, 0])
  })

  it('finds its way through long outlines', () => {
    const circle = Array.from({ length: 200 }, (_unused, index) => (index * Math.PI) / 100)
    const round = collider(
      circle.flatMap((angle) => [50 * Math.cos(angle), 50 * Math.sin(angle)]),
      { closed: true },
    )
    for (const angle of circle) {
      const [x, y] = [Math.cos(angle), Math.sin(angle)]
      const [endX, endY] = move([100 * x, 100 * y, -80 * x, -80 * y], round)
      expect(Math.hypot(endX!, endY!)).toBeCloseTo(80, 0)
    }
  })
})
