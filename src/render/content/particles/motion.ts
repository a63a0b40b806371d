import { clamp } from '../../../base/clamp.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite, asPoint } from '../../effects/catalogue/param-values.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import { bounceOffWalls, collideParticle, type ParticleStep, type Surface, type Walls } from './collisions.ts'
import type { ParticleFrame, ParticleRecords } from './particle-types.ts'
import type { SweptCollider } from './swept-colliders.ts'
import { TurbulenceField } from './turbulence.ts'

/** What acts on all particles during one frame. */
interface Forces extends Surface {
  /** Gravity and wind, in pixels a second each second. */
  pull: Vec2
  drag: number
  turbulence: number
  /** Turbulence carries particles along instead of pushing them. */
  isFluid: boolean
  turbulenceScale: number
  turbulenceSpeed: number
}

export function readForces(params: EvaluatedParams): Forces {
  const read = (id: string) => particleParam(params, id)
  const gravity = readVector(params, 'gravity')
  const wind = readVector(params, 'wind')
  return {
    pull: { x: gravity.x + wind.x, y: gravity.y + wind.y },
    drag: Math.max(0, read('drag')),
    turbulence: read('turbulence'),
    isFluid: read('fluidTurbulence') > 0.5,
    turbulenceScale: Math.max(1, read('turbulenceScale')),
    turbulenceSpeed: read('turbulenceSpeed'),
    bounce: clamp(read('bounce') / 100, 0, 1),
    grip: 1 - clamp(read('collisionFriction') / 100, 0, 1),
  }
}

function readVector(params: EvaluatedParams, id: string): Vec2 {
  const { x, y } = asPoint(params[id])
  return { x: asFinite(x), y: asFinite(y) }
}

interface Surroundings {
  /** For each part of the frame. */
  colliders: readonly (readonly SweptCollider[])[] | null
  walls: Walls | null
  /** Parts that a frame is calculated in. */
  substeps: number
}

/** The particles of one frame on their way to the next. */
export interface MovingParticles {
  /** That they come from. */
  frame: number
  earlier: ParticleFrame
  next: ParticleFrame
  records: ParticleRecords
  /** How many have got there. */
  moved: number
}

/** Moves particles through one frame. */
export class ParticleMotion {
  readonly #forces: Forces
  readonly #surroundings: Surroundings
  readonly #dt: number
  /** What is left of a velocity after each part of the frame. */
  readonly #kept: number
  readonly #fields: readonly TurbulenceField[]
  readonly #step: ParticleStep = { startX: 0, startY: 0, x: 0, y: 0, vx: 0, vy: 0 }
  readonly #point = { x: 0, y: 0 }

  /** `time` is that of the frame before, in seconds. */
  constructor(forces: Forces, { time, fps, seed }: { time: number; fps: number; seed: number }, around: Surroundings) {
    const { turbulence, turbulenceScale, turbulenceSpeed, isFluid, drag } = forces
    this.#forces = forces
    this.#surroundings = around
    this.#dt = 1 / fps / around.substeps
    this.#kept = Math.exp(-drag * this.#dt)
    const count = turbulence === 0 ? 0 : around.substeps
    this.#fields = Array.from({ length: count }, (_unused, step) => {
      // A flow is taken in the middle of each part.
      const moment = time + (step + (isFluid ? 0.5 : 0)) * this.#dt
      return new TurbulenceField(turbulence, turbulenceScale, moment * turbulenceSpeed + 0.73 * seed)
    })
  }

  /** The particles from position `start` up to `end`. Those that have died stay behind. */
  move(particles: MovingParticles, start: number, end: number): void {
    const { frame, earlier, next, records } = particles
    const { births, lifetimes } = records
    const step = this.#step
    for (let i = start; i < end; i++) {
      const index = earlier.indices[i]!
      if (frame - births[index]! >= lifetimes[index]!) continue
      step.x = earlier.states[4 * i]!
      step.y = earlier.states[4 * i + 1]!
      step.vx = earlier.states[4 * i + 2]!
      step.vy = earlier.states[4 * i + 3]!
      for (let part = 0; part < this.#surroundings.substeps; part++) this.#advance(part)
      const to = 4 * particles.moved
      next.indices[particles.moved++] = index
      next.states[to] = step.x
      next.states[to + 1] = step.y
      next.states[to + 2] = step.vx
      next.states[to + 3] = step.vy
    }
  }

  #advance(part: number) {
    const { pull, isFluid } = this.#forces
    const { walls, colliders } = this.#surroundings
    const step = this.#step
    const dt = this.#dt
    const field = this.#fields[part]
    const oldX = (step.startX = step.x)
    const oldY = (step.startY = step.y)
    step.vx += pull.x * dt
    step.vy += pull.y * dt
    if (field && !isFluid) this.#push(field)
    step.vx *= this.#kept
    step.vy *= this.#kept
    step.x += step.vx * dt
    step.y += step.vy * dt
    const isCarried = field !== undefined && isFluid
    const flow = isCarried ? this.#carry(field) : null
    const obstacles = colliders?.[part]
    if (obstacles && obstacles.length > 0) collideParticle(obstacles, step, this.#forces, dt)
    if (walls) bounceOffWalls(step, oldX, oldY, walls, this.#forces)
    // Particles keep their own velocity only: the flow is another one a moment later.
    if (!flow) return
    step.vx -= flow.x
    step.vy -= flow.y
  }

  #push(field: TurbulenceField) {
    const step = this.#step
    const velocity = this.#point
    velocity.x = step.vx
    velocity.y = step.vy
    field.push(velocity, step.x, step.y, this.#dt)
    step.vx = velocity.x
    step.vy = velocity.y
  }

  /** Answers the velocity of the flow, which it adds. */
  #carry(field: TurbulenceField): Vec2 {
    const step = this.#step
    const flow = this.#point
    const dt = this.#dt
    const { x, y } = step
    flow.x = x
    flow.y = y
    field.carry(flow, dt)
    step.x = flow.x
    step.y = flow.y
    flow.x = (flow.x - x) / dt
    flow.y = (flow.y - y) / dt
    step.vx += flow.x
    step.vy += flow.y
    return flow
  }
}
