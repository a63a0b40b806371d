import { clamp } from '../../../base/clamp.ts'
import type { EmissionPlan } from './emission-plan.ts'
import type { ParticleStretch } from './particle-types.ts'

/** What a particle takes on each frame, and what it takes once, with its colour as colour-managed frames hold it. */
const BYTES_PER_STATE = 20
const BYTES_PER_RECORD = 50
const BYTES_PER_FRAME = 192

export const KEPT_STRETCHES = 2
/** What the frames of one stretch may take, unless two frames need more. */
const STRETCH_BYTES = 8 * 1024 * 1024
const MOMENTS_BYTES = 32 * 1024 * 1024
const FEWEST_MOMENTS = 2
const MOST_MOMENTS = 64

/** What a simulation takes at most when all of its frames are kept. */
export function wholeBytes({ first, end, total, lives }: EmissionPlan): number {
  const frames = Math.max(1, end - first + 2)
  const perParticle = BYTES_PER_RECORD + BYTES_PER_STATE * Math.min(frames, lives.longest + 1)
  return BYTES_PER_FRAME * frames + total * perParticle
}

/** The same once it is there. */
export function heldBytes({ frames, records }: ParticleStretch): number {
  const states = frames.reduce((sum, { indices }) => sum + indices.length, 0)
  return BYTES_PER_FRAME * frames.length + BYTES_PER_STATE * states + BYTES_PER_RECORD * records.births.length
}

/** What a course takes at most. It depends on how many particles there are at once, not on how many there ever are. */
export function courseBytes(plan: EmissionPlan): number {
  const { crowd, frames, lives } = plan
  const length = framesPerStretch(plan) + 1
  const records = crowd * (1 + length / lives.longest)
  const stretch = length * (BYTES_PER_FRAME + BYTES_PER_STATE * crowd) + BYTES_PER_RECORD * records
  return KEPT_STRETCHES * stretch + keptMoments(plan) * momentBytes(plan) + 16 * frames
}

function momentBytes({ crowd }: EmissionPlan): number {
  return BYTES_PER_FRAME + (BYTES_PER_STATE + BYTES_PER_RECORD) * crowd
}

export function keptMoments(plan: EmissionPlan): number {
  return clamp(Math.floor(MOMENTS_BYTES / momentBytes(plan)), FEWEST_MOMENTS, MOST_MOMENTS)
}

/** A second, or less with very many particles: somebody may wait for all of a stretch. */
export function framesPerStretch({ fps, crowd }: EmissionPlan): number {
  return clamp(Math.floor(STRETCH_BYTES / (BYTES_PER_STATE * Math.max(1, crowd))), 2, Math.ceil(fps))
}
