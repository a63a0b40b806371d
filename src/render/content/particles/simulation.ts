import { clamp } from '../../../base/clamp.ts'
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import type { Walls } from './collisions.ts'
import { type EmissionPlan, planEmission } from './emission-plan.ts'
import { type EmissionCount, NOTHING_EMITTED, ParticleEmission } from './emission.ts'
import { type MovingParticles, ParticleMotion, readForces } from './motion.ts'
import { resolveParticleOverlaps } from './particle-overlaps.ts'
import type {
  EmitterSource,
  ParticleCollider,
  ParticleFrame,
  ParticleRecords,
  ParticleSimulationRequest,
  ParticleStretch,
} from './particle-types.ts'
import { type SweptCollider, sweepColliders } from './swept-colliders.ts'

const PARTICLES_PER_STEP = 256
const NO_PARTICLES: ParticleFrame = { indices: new Uint32Array(0), states: new Float32Array(0) }

/** All that the particles of later frames follow from. */
export interface ParticleMoment {
  frame: number
  emission: EmissionCount
  /** Of those that live on. */
  records: ParticleRecords
  states: Float32Array
}

/** Before the first particle, or on any frame as if none had been born yet. */
export function emptyMoment(frame: number, emission = NOTHING_EMITTED): ParticleMoment {
  return { frame, emission, records: createRecords(0), states: NO_PARTICLES.states }
}

/** Calculates an emitter's whole life at once. Yields its progress; may be stopped at any time. */
export function* simulateParticles(
  request: ParticleSimulationRequest,
  planned?: EmissionPlan,
): Steps<ParticleSimulation> {
  const plan = planned ?? (yield* planEmission(request))
  const simulation = new ParticleSimulation(request, plan, emptyMoment(plan.first - 1), plan.end)
  if (plan.total > 0) yield* simulation.extend(plan.end)
  return simulation
}

/**
 * Goes on from a moment, frame after frame, up to `end`. What it calculates follows from the request alone, wherever it
 * begins. Nothing may be asked of a simulation that was stopped within a frame.
 */
export class ParticleSimulation implements ParticleStretch {
  readonly fps: number
  readonly start: number
  readonly end: number
  readonly frames: ParticleFrame[]
  readonly records: ParticleRecords
  readonly #request: ParticleSimulationRequest
  readonly #plan: EmissionPlan
  readonly #emission: ParticleEmission
  readonly #substeps: number
  readonly #hasOverlaps: boolean
  readonly #walls: Walls | null
  /** Of the last frame: those that live on. */
  #alive: number
  #source: EmitterSource | null = null
  /** At the end of the last frame. */
  #colliders: readonly ParticleCollider[] | null = null

  constructor(request: ParticleSimulationRequest, plan: EmissionPlan, from: ParticleMoment, end: number) {
    const { params } = request
    const count = from.records.births.length
    this.fps = plan.fps
    this.start = from.frame
    this.end = end
    this.frames = [{ indices: Uint32Array.from({ length: count }, (_unused, index) => index), states: from.states }]
    this.records = createRecords(count + plan.emittedBy(end) - from.emission.emitted)
    copyRecords(from.records, from.records.births.keys(), this.records)
    this.#request = request
    this.#plan = plan
    this.#emission = new ParticleEmission(plan, particleParam(params, 'seed'), from.emission, this.records, count)
    this.#alive = count
    this.#substeps = 2 ** clamp(Math.round(particleParam(params, 'quality')), 0, 2)
    this.#hasOverlaps = particleParam(params, 'selfCollision') > 0.5
    this.#walls = readWalls(request)
  }

  get count(): number {
    return this.#emission.count
  }

  /** The last frame that is there. */
  get reached(): number {
    return this.start + this.frames.length - 1
  }

  /** Calculates everything up to a frame. */
  *extend(to: number): Steps<void> {
    const { start } = this
    while (this.reached < to) {
      const frame = this.reached + 1
      const length = Math.max(1, to - start)
      for (const _step of this.#frameSteps(frame)) yield (frame - start - 1) / length
      yield (frame - start) / length
    }
  }

  /** To go on from the last frame later. */
  moment(): ParticleMoment {
    const frame = this.reached
    const { indices, states } = this.frames.at(-1)!
    const { births, lifetimes } = this.records
    const living = [...indices.keys()].filter((at) => frame - births[indices[at]!]! < lifetimes[indices[at]!]!)
    const records = createRecords(living.length)
    copyRecords(
      this.records,
      living.map((at) => indices[at]!),
      records,
    )
    const own = new Float32Array(4 * living.length)
    for (const [to, at] of living.entries()) own.set(states.subarray(4 * at, 4 * at + 4), 4 * to)
    return { frame, emission: this.#emission.soFar, records, states: own }
  }

  *#frameSteps(frame: number): Steps<void> {
    const { fps, last } = this.#plan
    const isEmitting = frame <= last
    const source = this.#request.sample(frame / fps, isEmitting)
    yield
    const earlier = this.frames.at(-1)!
    const survivors = this.#alive
    const size = survivors + (isEmitting ? this.#emission.due(frame) : 0)
    const next = size > 0 ? { indices: new Uint32Array(size), states: new Float32Array(4 * size) } : NO_PARTICLES
    const firstBorn = this.#emission.count
    if (isEmitting) {
      const { sample, hasJumped } = this.#request
      const before = hasJumped?.(frame / fps) ? source : (this.#source ?? sample((frame - 1) / fps, true))
      yield* this.#emission.emit(frame, source, before, next.states, survivors)
    }
    for (let n = firstBorn; n < this.#emission.count; n++) next.indices[survivors + n - firstBorn] = n
    yield* this.#move(frame, source.params, earlier, next)
    const filled = survivors + this.#emission.count - firstBorn
    const current = filled === size ? next : cut(next, filled)
    this.#alive = countAlive(frame, current, this.records)
    if (this.#hasOverlaps && this.#alive > 1) yield* this.#separate(frame, current, source.params)
    this.#source = isEmitting ? source : null
    this.frames.push(current)
  }

  *#move(frame: number, params: EvaluatedParams, earlier: ParticleFrame, next: ParticleFrame): Steps<void> {
    const { fps } = this.#plan
    const colliders = this.#alive > 0 ? yield* this.#sweepColliders(frame) : null
    if (!colliders) this.#colliders = null
    const surroundings = { colliders, walls: this.#walls, substeps: this.#substeps }
    const seed = particleParam(this.#request.params, 'seed')
    const motion = new ParticleMotion(readForces(params), { time: (frame - 1) / fps, fps, seed }, surroundings)
    const particles: MovingParticles = { frame: frame - 1, earlier, next, records: this.records, moved: 0 }
    for (let start = 0; start < earlier.indices.length; start += PARTICLES_PER_STEP) {
      motion.move(particles, start, Math.min(earlier.indices.length, start + PARTICLES_PER_STEP))
      yield
    }
  }

  /** What is in the way during each part of the frame. */
  *#sweepColliders(frame: number): Steps<(readonly SweptCollider[])[] | null> {
    const { fps } = this.#plan
    const { colliders: collidersAt } = this.#request
    if (!collidersAt) return null
    const swept: (readonly SweptCollider[])[] = []
    let start = this.#colliders ?? collidersAt((frame - 1) / fps)
    for (let step = 1; step <= this.#substeps; step++) {
      yield
      const time = step === this.#substeps ? frame / fps : (frame - 1 + step / this.#substeps) / fps
      const end = collidersAt(time)
      swept.push(sweepColliders(start, end))
      start = end
    }
    this.#colliders = start
    return swept
  }

  #separate(frame: number, { indices, states }: ParticleFrame, params: EvaluatedParams): Steps<void> {
    const { numbers, births, lifetimes, variations } = this.records
    const size = Math.max(0.1, particleParam(params, 'size'))
    const variation = clamp(particleParam(params, 'sizeVariation') / 100, 0, 1)
    const endSize = Math.max(0, particleParam(params, 'endSize') / 100)
    const radii = Float32Array.from(indices, (index) => {
      const age = (frame - births[index]!) / lifetimes[index]!
      if (age >= 1) return -1
      return 0.5 * size * (1 + variations[index]! * variation) * (1 + (endSize - 1) * age)
    })
    const cellSize = Math.max(0.1, size * (1 + variation) * Math.max(1, endSize))
    const crowd = { indices: indices.map((index) => numbers[index]!), states }
    return resolveParticleOverlaps(crowd, radii, cellSize, readForces(params), this.#walls)
  }
}

export function createRecords(count: number): ParticleRecords {
  return {
    numbers: new Uint32Array(count),
    births: new Uint32Array(count),
    lifetimes: new Uint16Array(count),
    colors: new Float32Array(4 * count),
    variations: new Float32Array(count),
    rotations: new Float32Array(count),
  }
}

function copyRecords(from: ParticleRecords, indices: Iterable<number>, to: ParticleRecords) {
  let at = 0
  for (const index of indices) {
    to.numbers[at] = from.numbers[index]!
    to.births[at] = from.births[index]!
    to.lifetimes[at] = from.lifetimes[index]!
    to.variations[at] = from.variations[index]!
    to.rotations[at] = from.rotations[index]!
    to.colors.set(from.colors.subarray(4 * index, 4 * index + 4), 4 * at++)
  }
}

function cut({ indices, states }: ParticleFrame, count: number): ParticleFrame {
  return count > 0 ? { indices: indices.slice(0, count), states: states.slice(0, 4 * count) } : NO_PARTICLES
}

function countAlive(frame: number, { indices }: ParticleFrame, { births, lifetimes }: ParticleRecords): number {
  let alive = 0
  for (const index of indices) if (frame - births[index]! < lifetimes[index]!) alive++
  return alive
}

function readWalls({ params, width, height }: ParticleSimulationRequest): Walls | null {
  const isOn = (id: string) => particleParam(params, id) > 0.5
  const walls = {
    left: isOn('collideLeft'),
    right: isOn('collideRight') && width > 0,
    top: isOn('collideTop'),
    bottom: isOn('collideBottom') && height > 0,
    width,
    height,
  }
  return walls.left || walls.right || walls.top || walls.bottom ? walls : null
}
