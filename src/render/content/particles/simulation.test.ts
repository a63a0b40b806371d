import { describe, expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { planEmission } from './emission-plan.ts'
import { ParticleCourse } from './particle-course.ts'
import { courseBytes, wholeBytes } from './particle-memory.ts'
import { type ParticleState, visitParticles } from './particle-states.ts'
import type { EmitterSource, ParticleSimulationRequest, ParticleStretch } from './particle-types.ts'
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

const plan = (...of: Parameters<typeof request>) => runStepsSync(planEmission(request(...of)))

function statesAt(result: ParticleStretch, position: number, isFluid = false): ParticleState[] {
  const states: ParticleState[] = []
  visitParticles(result, position, isFluid, (_index, state) => states.push({ ...state }))
  return states
}

const aliveAt = (result: ParticleStretch) =>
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
      expect([nothing.count, ...aliveAt(nothing)]).toEqual([0, ...Array(11).fill(0)])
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
    const all = { rate: 1000, lifetime: 1 }
    const half = { ...all, maxParticles: 500 }
    expect([plan(all), plan(half)]).toMatchObject([
      { total: 1000, limited: false },
      { total: 500, limited: true },
    ])
    expect(aliveAt(simulate(half)).slice(0, 10)).toEqual(Array(10).fill(50))
  })

  it('go on for as long as the longest play, and begin late in it', () => {
    const play = { fps: 25, duration: 5400, outPoint: 5400 }
    const snow = { rate: 25 }
    expect(plan(snow, play)).toMatchObject({ last: 134_999, total: 135_000, limited: false })
    expect(plan(snow, { ...play, inPoint: 4200 })).toMatchObject({ first: 105_000, total: 30_000, limited: false })
  })

  it('are as many a second in long films as in short ones', () => {
    const snow = { rate: 480, lifetime: 300, lifeVariation: 20 }
    const film = (duration: number) => plan(snow, { fps: 30, duration, outPoint: duration })
    const [short, long, longer] = [film(30), film(600), film(3000)]
    expect([short.total, long.total, long.limited]).toEqual([14_400, 288_000, false])
    expect(wholeBytes(long)).toBeGreaterThan(10 * wholeBytes(short))
    expect(courseBytes(longer) / courseBytes(long)).toBeLessThan(1.1)
    // Room for ten such emitters.
    expect(courseBytes(longer)).toBeLessThan(50 * 2 ** 20)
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
    expect(simulate({ rate: 25 }, { fps: 25, inPoint: 7 / 25 }).records.births[0]).toBe(7)
  })

  const swirl = { turbulence: 300, spread: 360, speedVariation: 50, normalDirection: 2, directionMode: 0, quality: 1 }
  const moving = (time: number) => ({ x: 50 + 40 * Math.sin(time), y: 50 })
  it.each<[string, EvaluatedParams, boolean?]>([
    ['that fly about', {}],
    ['whose emitter keeps its form', {}, true],
    ['that collide with each other', { selfCollision: 1, size: 8, collideLeft: 1 }],
  ])(
    '%s are at the same places when only parts of a film are calculated',
    (_what, changes, hasStillOutline = false) => {
      const params = { ...swirl, rate: 25, lifetime: 35, lifeVariation: 50, ...changes }
      const given = request(params, { duration: 40, inPoint: 1.5, outPoint: 36, at: moving, hasStillOutline })
      const whole = runStepsSync(simulateParticles(given))
      const course = new ParticleCourse(given, runStepsSync(planEmission(given)))
      const described = (stretch: ParticleStretch, position: number) => {
        const found: object[] = []
        const { numbers, colors, rotations } = stretch.records
        visitParticles(stretch, position, false, (index, state) =>
          found.push({ ...state, number: numbers[index], red: colors[4 * index], rotation: rotations[index] }),
        )
        return found
      }
      let seen = 0
      // Forwards, far ahead, and back again.
      for (const frame of [10, 16, 17, 18, 29, 300, 301, 290, 279, 0, 388, 399, 400, 150, 100, 90, 80]) {
        const stretch = course.at(frame) ?? runStepsSync(course.reach(frame))
        expect(course.at(frame)).toBe(stretch)
        const states = described(stretch, frame + 0.5)
        expect(states).toEqual(described(whole, frame + 0.5))
        seen += states.length
      }
      expect(seen).toBeGreaterThan(500)
    },
  )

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
