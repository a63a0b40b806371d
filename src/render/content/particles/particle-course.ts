import { clamp } from '../../../base/clamp.ts'
import type { Steps } from '../../../base/cooperative-tasks.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import type { EmissionPlan } from './emission-plan.ts'
import { DIRECTION_FILL, type EmissionCount, ParticleEmission } from './emission.ts'
import { framesPerStretch, KEPT_STRETCHES, keptMoments } from './particle-memory.ts'
import type { EmitterSource, ParticleSimulationRequest, ParticleStretch } from './particle-types.ts'
import { createRecords, emptyMoment, type ParticleMoment, ParticleSimulation } from './simulation.ts'

/** Stretches that are made ready at once when somebody goes back through a film. */
const STRETCHES_BACK = 4

/**
 * The particles of a film that is too long to keep them all. It is calculated in stretches, from the nearest moment that
 * is known; without one from as far back as the oldest particles were born, as these don't touch each other.
 */
export class ParticleCourse {
  readonly #request: ParticleSimulationRequest
  readonly #plan: EmissionPlan
  readonly #length: number
  readonly #collides: boolean
  /** Those used last come last. */
  readonly #stretches = new Map<number, ParticleSimulation>()
  /** Where stretches begin. */
  readonly #moments = new Map<number, ParticleMoment>()
  /** The same without particles, from the beginning on. */
  readonly #emptyMoments: ParticleMoment[]
  readonly #nobody: ParticleStretch

  constructor(request: ParticleSimulationRequest, plan: EmissionPlan) {
    this.#request = request
    this.#plan = plan
    this.#length = framesPerStretch(plan)
    this.#collides = particleParam(request.params, 'selfCollision') > 0.5
    const beginning = emptyMoment(plan.first - 1)
    this.#emptyMoments = [beginning]
    this.#moments.set(0, beginning)
    this.#nobody = new ParticleSimulation(request, plan, beginning, beginning.frame)
  }

  /** The stretch with a frame and the one after it; null when that isn't calculated. */
  at(frame: number): ParticleStretch | null {
    const { first, end } = this.#plan
    if (frame < first || frame > end) return this.#nobody
    const number = this.#stretchOf(frame)
    const stretch = this.#stretches.get(number)
    if (!stretch || stretch.reached < this.#neededFor(frame)) return null
    this.#stretches.delete(number)
    this.#stretches.set(number, stretch)
    return stretch
  }

  /** Whether a frame follows soon after one that is known. */
  isNear(frame: number): boolean {
    const number = this.#stretchOf(frame)
    return [number, number - 1].some((near) => this.#stretches.has(near) || this.#moments.has(near))
  }

  /** Calculates what `at` answers for a frame. Yields its progress; may be stopped at any time. */
  *reach(frame: number): Steps<ParticleStretch> {
    const known = this.at(frame)
    if (known) return known
    const number = this.#stretchOf(frame)
    const stretch = this.#stretches.get(number) ?? this.#begin(number, yield* this.#approach(number))
    yield* this.#extend(number, stretch, this.#neededFor(frame))
    return stretch
  }

  #stretchOf(frame: number): number {
    const { first, end } = this.#plan
    return Math.floor((clamp(frame, first - 1, end - 1) - first + 1) / this.#length)
  }

  #neededFor(frame: number): number {
    const { first, end } = this.#plan
    return clamp(frame + 1, first - 1, end)
  }

  #startOf(number: number): number {
    return this.#plan.first - 1 + number * this.#length
  }

  #begin(number: number, moment: ParticleMoment): ParticleSimulation {
    const end = Math.min(this.#plan.end, this.#startOf(number + 1))
    return new ParticleSimulation(this.#request, this.#plan, moment, end)
  }

  /** A stretch that is stopped within a frame is of no use any more, so it is only kept when it has got there. */
  *#extend(number: number, stretch: ParticleSimulation, to: number): Steps<void> {
    this.#stretches.delete(number)
    if (stretch.reached < to) {
      for (const _step of stretch.extend(to)) yield
      if (to === this.#startOf(number + 1)) this.#keepMoment(number + 1, stretch.moment())
    }
    this.#stretches.set(number, stretch)
    for (const unused of this.#stretches.keys()) {
      if (this.#stretches.size <= KEPT_STRETCHES) break
      this.#stretches.delete(unused)
    }
  }

  /** The moment at which a stretch begins. */
  *#approach(number: number): Steps<ParticleMoment> {
    const earlier = this.#stretches.get(number - 1)
    if (earlier) yield* this.#extend(number - 1, earlier, earlier.end)
    let from = Math.max(...[...this.#moments.keys()].filter((known) => known <= number))
    let moment = this.#moments.get(from)!
    let complete = from
    let done = 0
    if (!this.#collides) {
      const lives = Math.ceil(this.#plan.lives.longest / this.#length)
      const isGoingBack = this.#moments.has(number + 1)
      const first = number - (isGoingBack ? STRETCHES_BACK : 0)
      if (from < first - lives) {
        from = first - lives
        complete = first
        moment = yield* this.#emptyMoment(from)
        done = 0.5
      }
    }
    for (let at = from; at < number; at++) {
      const stretch = this.#begin(at, moment)
      for (const _step of stretch.extend(stretch.end)) yield done + ((1 - done) * (at - from)) / (number - from)
      moment = stretch.moment()
      if (at + 1 >= complete) this.#keepMoment(at + 1, moment)
    }
    return moment
  }

  /** Counts what was emitted before. */
  *#emptyMoment(number: number): Steps<ParticleMoment> {
    const known = this.#emptyMoments
    while (known.length <= number) {
      const { frame, emission } = known.at(-1)!
      if (emission.emitted > 0 && this.#isRegular()) {
        return emptyMoment(this.#startOf(number), this.#multiplied(emission, number))
      }
      known.push(emptyMoment(frame + this.#length, yield* this.#countEmission(frame, emission)))
      yield (0.5 * (known.length - 1)) / number
    }
    return known[number]!
  }

  /** Whether all particles take equally many random numbers. Those that fill a form try until they are within. */
  #isRegular(): boolean {
    const { hasStillOutline, params } = this.#request
    return hasStillOutline === true && Math.round(particleParam(params, 'directionMode')) !== DIRECTION_FILL
  }

  #multiplied({ drawn, emitted, born }: EmissionCount, number: number): EmissionCount {
    const all = this.#plan.emittedBy(this.#startOf(number))
    return { drawn: (drawn / emitted) * all, emitted: all, born: (born / emitted) * all }
  }

  /** During the stretch that follows a frame. */
  *#countEmission(start: number, before: EmissionCount): Steps<EmissionCount> {
    const { fps, last } = this.#plan
    const { sample, hasStillOutline = false, params } = this.#request
    const count = this.#plan.emittedBy(start + this.#length) - before.emitted
    const emission = new ParticleEmission(this.#plan, particleParam(params, 'seed'), before, createRecords(count), 0)
    const states = new Float32Array(4 * count)
    let source: EmitterSource | null = null
    for (let frame = start + 1; frame <= Math.min(start + this.#length, last); frame++) {
      if (!source || !hasStillOutline) source = sample(frame / fps, true)
      yield* emission.emit(frame, source, source, states, 0)
      yield
    }
    return emission.soFar
  }

  /** Most of those that are kept lie near the newest one. */
  #keepMoment(number: number, moment: ParticleMoment) {
    this.#moments.set(number, moment)
    if (this.#moments.size <= keptMoments(this.#plan)) return
    const known = [...this.#moments.keys()].toSorted((a, b) => a - b)
    let [least, unneeded] = [Infinity, number]
    for (const [at, candidate] of known.entries()) {
      if (at === 0 || candidate === number) continue
      const gap = (known[at + 1] ?? candidate + 1) - known[at - 1]!
      const worth = gap / Math.abs(candidate - number)
      if (worth < least) [least, unneeded] = [worth, candidate]
    }
    this.#moments.delete(unneeded)
  }
}
