import { describe, expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { planEmission, plannedBytes } from './emission-plan.ts'
import { type ParticleState, visitParticles } from './particle-states.ts'
import type { EmitterSource, ParticleSimulationRequest, ParticleSimulationResult } from './particle-types.ts'
import { simulateParticles } from './simulation.ts'

const white = { r: 1, g: 1, b: 1, a: 1 }
/** Particles fly to the right from one point, all alike. */
const PLAIN: EvaluatedParams = {
  rate: 10,
  directionMode: 2,
  direction: 0,
  spread: 0,
  speed: 100,
  speedVariation: 0,
  lifetime: 4,
  lifeVariation: 0,
  gravity: { x: 0, y: 0 },
  drag: 0,
  quality: 0,
}

interface Options extends Partial<Omit<ParticleSimulationRequest, 'params'>> {
  at?: (time: number) => { x: number; y: number }
}

function request(params: EvaluatedParams = {}, { at = () => ({ x: 0, y: 0 }), ...rest }: Options = {}) {
  const all = { ...PLAIN, ...params }
  const sample = (time: number): EmitterSource => {
    const place = at(time)
    return { params: all, pointAt: () => ({ ...place, tx: 1, ty: 0, nx: 0, ny: -1, color: white }) }
  }
  return { fps: 10, duration: 1, width: 100, height: 100, inPoint: 0, outPoint: 1, params: all, sample, ...rest }
}

const simulate = (...of: Parameters<typeof request>) => runStepsSync(simulateParticles(request(...of)))

function statesAt(result: ParticleSimulationResult, position: number, isFluid = false): ParticleState[] {
  const states: ParticleState[] = []
  visitParticles(result, position, isFluid, (_index, state) => states.push({ ...state }))
  return states
}

const aliveAt = (result: ParticleSimulationResult) =>
  Array.from({ length: 11 }, (_unused, frame) => statesAt(result, frame).length)

describe('particles', () => {
  it('are born at the rate that is asked for, and live as long as they should', () => {
    const result = simulate()
    expect(result.count).toBe(10)
    expect(aliveAt(result)).toEqual([1, 2, 3, 4, 4, 4, 4, 4, 4, 4, 3])
    expect(aliveAt(simulate({ lifetime: 1 }, { inPoint: 0.2, outPoint: 0.5 }))).toEqual([
      0, 0, 1, 1, 1, 0, 0, 0, 0, 0, 0,
    ])
    for (const nothing of [simulate({ rate: 0 }), simulate({}, { outPoint: 0 })]) {
      expect([nothing.count, nothing.limited, ...aliveAt(nothing)]).toEqual([0, false, ...Array(11).fill(0)])
    }
  })

  it('leave one after the other between two frames, and fly on between them', () => {
    const result = simulate({ rate: 20 })
    // Two a frame: a quarter and three quarters of a frame old, at 10 pixels a frame.
    expect(statesAt(result, 0).map(({ x }) => x)).toEqual([7.5, 2.5])
    expect(statesAt(result, 1.5).map(({ x, age }) => [x, age])).toEqual([
      [22.5, 0.375],
      [17.5, 0.375],
      [12.5, 0.125],
      [7.5, 0.125],
    ])
  })

  it('take along the motion of their emitter', () => {
    // 20 pixels a frame. A particle is born half a frame ago, where the emitter was.
    const at = (time: number) => ({ x: 200 * time, y: 0 })
    expect(statesAt(simulate({ inertia: 100 }, { at }), 0)[0]).toMatchObject({ x: 5, vx: 300 })
    expect(statesAt(simulate({ inertia: 0 }, { at }), 0)[0]).toMatchObject({ x: -5, vx: 100 })
  })

  it('fall, and slow down', () => {
    const fall = simulate({ speed: 0, gravity: { x: 0, y: 100 }, wind: { x: 50, y: 0 } })
    // After each frame of 0.1 s the velocity counts for the way: 1 + 2 pixels.
    expect(statesAt(fall, 2)[0]).toMatchObject({ x: 1.5, y: 3, vx: 10, vy: 20 })
    expect(statesAt(simulate({ drag: 10 }), 1)[0]!.vx).toBeCloseTo(100 / Math.E, 4)
  })

  it('are the same for every seed, whoever asks', () => {
    const wild = { spread: 360, speedVariation: 50, lifeVariation: 50, turbulence: 500, normalDirection: 2, rate: 500 }
    expect(simulate({ ...wild, seed: 3 })).toEqual(simulate({ ...wild, seed: 3 }))
    expect(simulate({ ...wild, seed: 3 }).frames[5]).not.toEqual(simulate({ ...wild, seed: 4 }).frames[5])
  })

  it('are spread evenly over time when there are too many', () => {
    const all = simulate({ rate: 1000, lifetime: 1 })
    const half = simulate({ rate: 1000, lifetime: 1, maxParticles: 500 })
    expect([all.count, all.limited, half.count, half.limited]).toEqual([1000, false, 500, true])
    expect(aliveAt(half).slice(0, 10)).toEqual(Array(10).fill(50))
    // Of particles that live 3000 frames, fewer than 3000 fit the memory of one simulation.
    const longLived = runStepsSync(planEmission(request({ rate: 5000, lifetime: 3000 }, { duration: 400 })))
    expect([longLived.limited, Math.round(plannedBytes(longLived) / 2 ** 20)]).toEqual([true, 256])
    expect(simulate({}, { duration: 10_000, outPoint: 0.5 })).toMatchObject({ count: 5, limited: true })
  })

  it('are carried by a fluid without taking up its speed', () => {
    const fluid = { speed: 0, turbulence: 400, fluidTurbulence: 1 }
    const result = simulate(fluid)
    const [moved] = statesAt(result, 3)
    expect(Math.hypot(moved!.x, moved!.y)).toBeGreaterThan(1)
    expect([moved!.vx, moved!.vy]).toEqual([0, 0])
    expect(Math.hypot(...statesAt(result, 2.5, true).map(({ vx }) => vx))).toBeGreaterThan(1)
  })

  it('stay within the walls that are switched on', () => {
    const box = { collideRight: 1, bounce: 50, collisionFriction: 0, lifetime: 9, speed: 300 }
    const at = () => ({ x: 40, y: 50 })
    // Half a frame old at birth: 55, 85, then 15 too far, of which half comes back.
    expect([0, 1, 2, 3].map((frame) => statesAt(simulate(box, { at }), frame)[0]!.x)).toEqual([55, 85, 92.5, 77.5])
    expect(statesAt(simulate(box, { at, width: 0 }), 3)[0]!.x).toBe(145)
  })

  it('keep their distance when they collide with each other', () => {
    const crowd = { speed: 0, rate: 20, size: 10, sizeVariation: 0, endSize: 100, lifetime: 9 }
    const [first, second] = statesAt(simulate({ ...crowd, selfCollision: 1 }), 0)
    expect(Math.hypot(first!.x - second!.x, first!.y - second!.y)).toBeCloseTo(10, 4)
    expect(statesAt(simulate(crowd), 0).map(({ x }) => x)).toEqual([0, 0])
  })

  it('pile up on the floor without pushing each other through it', () => {
    const pile = { selfCollision: 1, collideBottom: 1, collideLeft: 1, collideRight: 1, bounce: 0, size: 10 }
    const falling = { rate: 100, lifetime: 40, speed: 0, gravity: { x: 0, y: 400 } }
    const states = statesAt(simulate({ ...pile, ...falling }, { duration: 3, at: () => ({ x: 50, y: 20 }) }), 29)
    expect(states).toHaveLength(100)
    expect(states.filter(({ x, y }) => y > 100 || x < 0 || x > 100)).toEqual([])
  })

  it('start on the frame of their in point, whatever its time rounds to', () => {
    // 7 / 25 * 25 is a little more than 7.
    expect(simulate({ rate: 25 }, { fps: 25, inPoint: 7 / 25 }).births[0]).toBe(7)
  })

  it('can be stopped between any two steps', () => {
    const steps = simulateParticles(request({ rate: 5000 }))
    let count = 0
    for (const progress of steps) {
      expect(progress ?? 0).toBeLessThanOrEqual(1)
      count++
    }
    expect(count).toBeGreaterThan(50)
  })
})
