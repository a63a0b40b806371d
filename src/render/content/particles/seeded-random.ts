const STEP = 0x6d2b79f5

/** Mulberry32: a generator of numbers from 0 up to 1 that gives the same ones for the same seed everywhere. */
export function seededRandom(seed: number): () => number {
  let state = seed | 0
  return () => {
    state = (state + STEP) | 0
    return mix(state)
  }
}

/** The same numbers from the place on where so many have been drawn. */
export function resumedRandom(seed: number, drawn: number): () => number {
  return seededRandom((seed + Math.imul(drawn, STEP)) | 0)
}

function mix(state: number): number {
  let mixed = Math.imul(state ^ (state >>> 15), state | 1)
  mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
}

/** A number from 0 up to 1 that belongs to one particle. */
export function particleRandom(index: number, seed: number): number {
  return mix(((seed ^ Math.imul(index + 1, 0x9e3779b1)) + STEP) | 0)
}

/** Which of several layers a particle shows, or -1 when there is none. */
export function particleSpriteIndex(index: number, seed: number, count: number): number {
  return count > 0 ? Math.floor(particleRandom(index, seed ^ 0x51ed270b) * count) : -1
}
