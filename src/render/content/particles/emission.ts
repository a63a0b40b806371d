import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { particleParam } from '../../effects/catalogue/particle-emitter.ts'
import type { EmissionPlan } from './emission-plan.ts'
import type { EmitterPoint, EmitterSource, ParticleRecords } from './particle-types.ts'
import { resumedRandom } from './seeded-random.ts'

const FILL_ATTEMPTS = 24
const PARTICLES_PER_STEP = 128
const RADIANS = Math.PI / 180

const DIRECTION_TANGENT = 1
const DIRECTION_FIXED = 2
export const DIRECTION_FILL = 3
const SIDE_B = 1
const BOTH_SIDES = 2

interface Birthplace {
  point: EmitterPoint
  /** Where the same point was a frame ago. */
  before: EmitterPoint | null
  isFill: boolean
}

/** How particles leave an emitter during one frame. */
interface Launch {
  params: EvaluatedParams
  mode: number
  side: number
  spread: number
  speed: number
  speedVariation: number
  inertia: number
  offset: number
}

/** How far an emitter has got with its particles. */
export interface EmissionCount {
  /** Random numbers. */
  drawn: number
  /** Particles, also those that found no place to be born. */
  emitted: number
  born: number
}

export const NOTHING_EMITTED: EmissionCount = { drawn: 0, emitted: 0, born: 0 }

/**
 * Lets particles be born. All random numbers are drawn here, in an order that never changes: so a seed always gives
 * the same particles.
 */
export class ParticleEmission {
  /** How many particles have records. */
  count: number
  readonly #plan: EmissionPlan
  readonly #records: ParticleRecords
  readonly #sum: EmissionCount
  readonly #random: () => number

  /** Goes on from `before`, and writes the records that follow the first `count`. */
  constructor(plan: EmissionPlan, seed: number, before: EmissionCount, records: ParticleRecords, count: number) {
    const sum = { ...before }
    const random = resumedRandom(Math.trunc(seed), sum.drawn)
    this.#plan = plan
    this.#records = records
    this.count = count
    this.#sum = sum
    this.#random = () => {
      sum.drawn++
      return random()
    }
  }

  get soFar(): EmissionCount {
    return { ...this.#sum }
  }

  /** How many may be born on a frame. */
  due(frame: number): number {
    return Math.max(0, this.#plan.emittedBy(frame) - this.#sum.emitted)
  }

  /** Emits what is due and writes its first states, from `position` on. */
  *emit(
    frame: number,
    source: EmitterSource,
    before: EmitterSource,
    states: Float32Array,
    position: number,
  ): Steps<void> {
    const { first, burst, fps } = this.#plan
    const due = this.due(frame)
    const atOnce = frame === first ? burst : 0
    const spread = Math.max(1, due - atOnce)
    const launch = readLaunch(source.params)
    let at = position
    for (let n = 0; n < due; n++) {
      const place = this.#findPlace(source, before, launch.mode)
      // The frame's particles are born one after the other since the frame before.
      const age = n < atOnce ? 0 : (spread - (n - atOnce) - 0.5) / spread / fps
      if (place) this.#launch(frame, place, launch, age, states, 4 * at++)
      if ((n + 1) % PARTICLES_PER_STEP === 0) yield
    }
    this.#sum.emitted += due
  }

  #findPlace(source: EmitterSource, before: EmitterSource, mode: number): Birthplace | null {
    const random = this.#random
    if (mode !== DIRECTION_FILL || !source.fillPointAt) {
      const u = random()
      const point = source.pointAt(u)
      return point && { point, before: before.pointAt(u), isFill: false }
    }
    for (let attempt = 0; attempt < FILL_ATTEMPTS; attempt++) {
      const u = random()
      const v = random()
      const point = source.fillPointAt(u, v)
      if (point) return { point, before: before.fillPointAt?.(u, v, false) ?? null, isFill: true }
    }
    return null
  }

  #launch(
    frame: number,
    { point, before, isFill }: Birthplace,
    launch: Launch,
    age: number,
    states: Float32Array,
    at: number,
  ) {
    const { lives, fps } = this.#plan
    const records = this.#records
    const random = this.#random
    const index = this.count++
    records.numbers[index] = this.#sum.born++
    const vary = (amount: number) => 1 + (2 * random() - 1) * amount
    records.births[index] = frame
    records.lifetimes[index] = Math.max(1, Math.round(lives.lifetime * vary(lives.variation)))
    const normal = normalAngle(point, isFill)
    const angle = this.#launchAngle(point, normal, launch) + (random() - 0.5) * launch.spread
    const speed = launch.speed * vary(launch.speedVariation)
    const emitterVx = before ? (point.x - before.x) * fps : 0
    const emitterVy = before ? (point.y - before.y) * fps : 0
    const vx = Math.cos(angle) * speed + emitterVx * launch.inertia
    const vy = Math.sin(angle) * speed + emitterVy * launch.inertia
    states[at] = point.x + (vx - emitterVx) * age + Math.cos(normal) * launch.offset
    states[at + 1] = point.y + (vy - emitterVy) * age + Math.sin(normal) * launch.offset
    states[at + 2] = vx
    states[at + 3] = vy
    records.variations[index] = 2 * random() - 1
    records.rotations[index] = 2 * random() - 1
    records.colors[4 * index] = point.color.r
    records.colors[4 * index + 1] = point.color.g
    records.colors[4 * index + 2] = point.color.b
    records.colors[4 * index + 3] = point.color.a
  }

  #launchAngle({ tx, ty }: EmitterPoint, normal: number, { mode, side, params }: Launch): number {
    if (mode === DIRECTION_FIXED) return particleParam(params, 'direction') * RADIANS
    if (mode === DIRECTION_TANGENT) return Math.atan2(ty, tx)
    if (mode === DIRECTION_FILL) return normal
    const isFlipped = side === SIDE_B || (side === BOTH_SIDES && this.#random() < 0.5)
    return isFlipped ? normal + Math.PI : normal
  }
}

function normalAngle({ tx, ty, nx, ny }: EmitterPoint, isFill: boolean): number {
  if (isFill) return Math.atan2(ty, tx)
  return nx === undefined || ny === undefined ? Math.atan2(ty, tx) - Math.PI / 2 : Math.atan2(ny, nx)
}

function readLaunch(params: EvaluatedParams): Launch {
  const read = (id: string) => particleParam(params, id)
  return {
    params,
    mode: Math.round(read('directionMode')),
    side: Math.round(read('normalDirection')),
    spread: read('spread') * RADIANS,
    speed: Math.max(0, read('speed')),
    speedVariation: read('speedVariation') / 100,
    inertia: read('inertia') / 100,
    offset: read('offset'),
  }
}
