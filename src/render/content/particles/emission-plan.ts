import { clamp } from '../../../base/clamp.ts'
import type { Steps } from '../../../base/cooperative-tasks.ts'
import { frameTimeEpsilon } from '../../../document/evaluation/frame-index.ts'
import { PARTICLE_BUDGET_LIMIT, PARTICLE_RATE_LIMIT, particleParam } from '../../effects/catalogue/particle-emitter.ts'
import type { ParticleSimulationRequest } from './particle-types.ts'

/** Those of the longest composition, which lasts a day, at 120 frames a second. */
const MAX_FRAMES = 24 * 3600 * 120
const FRAMES_PER_STEP = 256
/** In seconds. The budget counts what is born within such a time, so that long films aren't thinned out. */
const BUDGET_SPAN = 30

/** The times of a simulation, counted in frames. */
interface ParticleTimeline {
  fps: number
  frames: number
  /** The first and last frames on which particles are emitted. */
  first: number
  last: number
}

/** A time in frames; whole at the time of a frame, which the plain product misses by a rounding error. */
export function framePosition(time: number, fps: number): number {
  const position = time * fps
  const nearest = Math.round(position)
  return Math.abs(position - nearest) < frameTimeEpsilon(1 / fps) * fps ? nearest : position
}

type Timing = Pick<ParticleSimulationRequest, 'fps' | 'duration' | 'inPoint' | 'outPoint'>

function particleTimeline({ fps: asked, duration, inPoint, outPoint }: Timing): ParticleTimeline {
  const fps = Math.max(1, asked)
  const frames = Math.max(1, Math.min(MAX_FRAMES, Math.ceil(framePosition(duration, fps)) + 1))
  const first = Math.max(0, Math.ceil(framePosition(inPoint, fps)))
  return { fps, frames, first, last: Math.min(frames - 1, Math.ceil(framePosition(outPoint, fps)) - 1) }
}

interface ParticleLives {
  /** In frames. */
  lifetime: number
  /** 0 to 1. */
  variation: number
  longest: number
}

function particleLives(params: ParticleSimulationRequest['params']): ParticleLives {
  const lifetime = clamp(particleParam(params, 'lifetime'), 1, 3000)
  const variation = clamp(particleParam(params, 'lifeVariation') / 100, 0, 1)
  return { lifetime, variation, longest: Math.ceil(lifetime * (1 + variation)) }
}

function burstOf(params: ParticleSimulationRequest['params']): number {
  return clamp(Math.round(particleParam(params, 'burst')), 0, PARTICLE_BUDGET_LIMIT)
}

function particleBudget(params: ParticleSimulationRequest['params']): number {
  return Math.min(PARTICLE_BUDGET_LIMIT, Math.round(particleParam(params, 'maxParticles')))
}

function emissionRate(params: ParticleSimulationRequest['params']): number {
  return clamp(particleParam(params, 'rate'), 0, PARTICLE_RATE_LIMIT)
}

/** How many particles there will be, and when. */
export interface EmissionPlan extends ParticleTimeline {
  /** The last frame on which a particle can be seen. */
  end: number
  lives: ParticleLives
  /** Emitted at once on the first frame. */
  burst: number
  /** At most, over the whole timeline. */
  total: number
  /** The most that have a place on one frame, those that die there included. */
  crowd: number
  limited: boolean
  /** How many have been emitted at the end of a frame. */
  emittedBy: (frame: number) => number
}

export function* planEmission(request: ParticleSimulationRequest): Steps<EmissionPlan> {
  const { params, duration } = request
  const timeline = particleTimeline(request)
  const { fps, frames, first, last } = timeline
  const expected = yield* expectedEmission(request, timeline)
  const lives = particleLives(params)
  const cap = Math.max(0, particleBudget(params))
  const span = Math.max(Math.ceil(BUDGET_SPAN * fps), lives.longest + 1)
  const asked = mostWithin(span, burstOf(params), expected)
  const scale = asked > cap ? cap / asked : 1
  const burst = Math.floor(burstOf(params) * scale)
  const emittedBy = (frame: number) => {
    const index = Math.min(frame, last) - first
    return index < 0 ? 0 : burst + Math.floor(expected[index]! * scale)
  }
  return {
    ...timeline,
    end: Math.min(frames - 1, Math.max(first, last + lives.longest)),
    lives,
    burst,
    total: emittedBy(last),
    crowd: Math.ceil(mostWithin(lives.longest + 1, burstOf(params), expected) * scale),
    limited: asked > cap || duration * fps > MAX_FRAMES - 1,
    emittedBy,
  }
}

/** The most particles that are asked for within so many frames. */
function mostWithin(frames: number, burst: number, expected: Float64Array): number {
  let most = 0
  for (const [index, sum] of expected.entries()) {
    const before = index < frames ? -burst : expected[index - frames]!
    most = Math.max(most, Math.floor(sum - before))
  }
  return most
}

/** How many particles the rate asks for up to the end of each frame, burst not included. */
function* expectedEmission(
  { params, sample, hasAnimatedRate = true }: ParticleSimulationRequest,
  { fps, first, last }: ParticleTimeline,
): Steps<Float64Array> {
  const expected = new Float64Array(Math.max(0, last - first + 1))
  let sum = 0
  for (let index = 0; index < expected.length; index++) {
    const current = hasAnimatedRate ? sample((first + index) / fps, false).params : params
    sum += emissionRate(current) / fps
    expected[index] = sum
    if (index % FRAMES_PER_STEP === FRAMES_PER_STEP - 1) yield 0
  }
  return expected
}
