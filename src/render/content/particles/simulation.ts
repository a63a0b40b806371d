import { clamp } from '../../../base/clamp.ts'
import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import type { Walls } from './collisions.ts'
import { type EmissionPlan, particleBytes, planEmission, timelineBytes } from './emission-plan.ts'
import { ParticleEmission, type ParticleRecords } from './emission.ts'
import { type MovingParticles, ParticleMotion, readForces } from './motion.ts'
import { resolveParticleOverlaps } from './particle-overlaps.ts'
import type {
  EmitterSource,
  ParticleCollider,
  ParticleFrame,
  ParticleSimulationRequest,
  ParticleSimulationResult,
} from './particle-types.ts'
import { type SweptCollider, sweepColliders } from './swept-colliders.ts'

const PARTICLES_PER_STEP = 256
const NO_PARTICLES: ParticleFrame = { indices: new Uint32Array(0), states: new Float32Array(0) }

/**
 * Calculates an emitter's whole life, frame after frame. Yields its progress; may be stopped at any time. Nothing
 * outside is changed. `planned` is the request's plan, when that is made already.
 */
export function* simulateParticles(
  request: ParticleSimulationRequest,
  planned?: EmissionPlan,
): Steps<ParticleSimulationResult> {
  const plan = planned ?? (yield* planEmission(request))
  const emission = new ParticleEmission(plan, particleParam(request.params, 'seed'))
  const frames: ParticleFrame[] = []
  if (plan.total > 0) {
    const simulation = new Simulation(request, plan, emission)
    const { first, last, lives } = plan
    const end = Math.min(plan.frames - 1, Math.max(first, last + lives.longest))
    for (let frame = 0; frame < first; frame++) frames.push(NO_PARTICLES)
    for (let frame = first; frame <= end; frame++) {
      const progress = (frame - first) / Math.max(1, end - first + 1)
      for (const _step of simulation.frameSteps(frame)) yield progress
      frames.push(simulation.current)
      yield (frame - first + 1) / Math.max(1, end - first + 1)
    }
  }
  return finish(plan, emission, frames)
}

function finish(plan: EmissionPlan, { records, count }: ParticleEmission, frames: readonly ParticleFrame[]) {
  let bytes = timelineBytes(plan.frames)
  for (let index = 0; index < count; index++) {
    // As long as the particle lives within the composition.
    bytes += particleBytes(plan.frames - records.births[index]!, records.lifetimes[index]! - 1)
  }
  return { fps: plan.fps, count, ...records, frames, bytes, limited: plan.limited }
}

/** Works out one frame after the other. */
class Simulation {
  current = NO_PARTICLES
  readonly #request: ParticleSimulationRequest
  readonly #plan: EmissionPlan
  readonly #emission: ParticleEmission
  readonly #substeps: number
  readonly #hasOverlaps: boolean
  readonly #walls: Walls | null
  /** Of `current`: those that live on. */
  #alive = 0
  #source: EmitterSource | null = null
  /** At the end of the frame before. */
  #colliders: readonly ParticleCollider[] | null = null

  constructor(request: ParticleSimulationRequest, plan: EmissionPlan, emission: ParticleEmission) {
    const { params } = request
    this.#request = request
    this.#plan = plan
    this.#emission = emission
    this.#substeps = 2 ** clamp(Math.round(particleParam(params, 'quality')), 0, 2)
    this.#hasOverlaps = particleParam(params, 'selfCollision') > 0.5
    this.#walls = readWalls(request)
  }

  *frameSteps(frame: number): Steps<void> {
    const { fps, last } = this.#plan
    const isEmitting = frame <= last
    const source = this.#request.sample(frame / fps, isEmitting)
    yield
    const earlier = this.current
    const survivors = this.#alive
    const size = survivors + (isEmitting ? this.#emission.due(frame) : 0)
    const next = size > 0 ? { indices: new Uint32Array(size), states: new Float32Array(4 * size) } : NO_PARTICLES
    const firstBorn = this.#emission.count
    if (isEmitting) {
      const before = this.#source ?? this.#request.sample((frame - 1) / fps, true)
      yield* this.#emission.emit(frame, source, before, next.states, survivors)
    }
    for (let n = firstBorn; n < this.#emission.count; n++) next.indices[survivors + n - firstBorn] = n
    yield* this.#move(frame, source.params, earlier, next)
    const filled = survivors + this.#emission.count - firstBorn
    this.current = filled === size ? next : cut(next, filled)
    this.#alive = countAlive(frame, this.current, this.#emission.records)
    if (this.#hasOverlaps && this.#alive > 1) yield* this.#separate(frame, source.params)
    this.#source = isEmitting ? source : null
  }

  *#move(frame: number, params: EvaluatedParams, earlier: ParticleFrame, next: ParticleFrame): Steps<void> {
    const { fps } = this.#plan
    const colliders = this.#alive > 0 ? yield* this.#sweepColliders(frame) : null
    if (!colliders) this.#colliders = null
    const surroundings = { colliders, walls: this.#walls, substeps: this.#substeps }
    const seed = particleParam(this.#request.params, 'seed')
    const motion = new ParticleMotion(readForces(params), { time: (frame - 1) / fps, fps, seed }, surroundings)
    const particles: MovingParticles = { frame: frame - 1, earlier, next, records: this.#emission.records, moved: 0 }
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

  #separate(frame: number, params: EvaluatedParams): Steps<void> {
    const { births, lifetimes, variations } = this.#emission.records
    const size = Math.max(0.1, particleParam(params, 'size'))
    const variation = clamp(particleParam(params, 'sizeVariation') / 100, 0, 1)
    const endSize = Math.max(0, particleParam(params, 'endSize') / 100)
    const radii = Float32Array.from(this.current.indices, (index) => {
      const age = (frame - births[index]!) / lifetimes[index]!
      if (age >= 1) return -1
      return 0.5 * size * (1 + variations[index]! * variation) * (1 + (endSize - 1) * age)
    })
    const cellSize = Math.max(0.1, size * (1 + variation) * Math.max(1, endSize))
    return resolveParticleOverlaps(this.current, radii, cellSize, readForces(params), this.#walls)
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
