import type { Bounds } from '../../../document/geometry/bounds.ts'
import type { ParticleStretch } from './particle-types.ts'

/** Where a particle is between two frames. */
export interface ParticleState {
  x: number
  y: number
  /** Pixels a second. */
  vx: number
  vy: number
  /** The part of its life that is over, from 0 up to 1. */
  age: number
}

/**
 * Calls back for each particle that is alive at a fractional frame, in the order in which they were emitted. The state
 * is the same object each time. `isFluid` counts the flow that carries particles as part of their velocity.
 */
export function visitParticles(
  { start, frames, records: { births, lifetimes }, fps }: ParticleStretch,
  position: number,
  isFluid: boolean,
  visit: (index: number, state: ParticleState) => void,
): void {
  const frame = Math.floor(position)
  const here = frames[frame - start]
  if (!here) return
  const { indices, states } = here
  const next = frames[frame - start + 1]?.states ?? null
  const share = position - frame
  const state: ParticleState = { x: 0, y: 0, vx: 0, vy: 0, age: 0 }
  let survivors = 0
  for (let i = 0; i < indices.length; i++) {
    const index = indices[i]!
    const age = position - births[index]!
    const lifetime = lifetimes[index]!
    if (frame - births[index]! >= lifetime) continue
    const from = 4 * i
    // Those that live on stand first on the next frame.
    const to = 4 * survivors++
    const after = next ?? states
    const at = next ? to : from
    const x = states[from]!
    const y = states[from + 1]!
    const dx = after[at]! - x
    const dy = after[at + 1]! - y
    state.x = x + dx * share
    state.y = y + dy * share
    if (isFluid && next) {
      state.vx = dx * fps
      state.vy = dy * fps
    } else {
      state.vx = states[from + 2]! + (after[at + 2]! - states[from + 2]!) * share
      state.vy = states[from + 3]! + (after[at + 3]! - states[from + 3]!) * share
    }
    state.age = age / lifetime
    visit(index, state)
  }
}

/** The box round the middles of all particles at a fractional frame; null without any. */
export function particleExtent({ start, frames }: ParticleStretch, position: number): Bounds | null {
  const frame = Math.floor(Math.max(0, position)) - start
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const states of [frames[frame]?.states ?? [], frames[frame + 1]?.states ?? []]) {
    for (let i = 0; i < states.length; i += 4) {
      minX = Math.min(minX, states[i]!)
      minY = Math.min(minY, states[i + 1]!)
      maxX = Math.max(maxX, states[i]!)
      maxY = Math.max(maxY, states[i + 1]!)
    }
  }
  return minX <= maxX ? { minX, minY, maxX, maxY } : null
}
