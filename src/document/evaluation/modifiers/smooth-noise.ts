/** A whole number per text and salt, so that every modifier moves in a way of its own. */
export function modifierSeed(id: string, salt: number): number {
  let hash = salt | 0
  for (let i = 0; i < id.length; i++) hash = (Math.imul(hash, 31) + id.charCodeAt(i)) | 0
  return hash
}

/** From -1 up to, not at, 1 for each lattice point. */
export function latticeHash(index: number, seed: number): number {
  // The sum leaves the whole numbers that a double holds exactly. Projects look the way that rounding made them.
  let hash = (374761393 * index + 668265263 * seed) | 0
  hash ^= hash >> 13
  hash = Math.imul(hash, 1274126177)
  hash ^= hash >> 16
  return (hash & 268435455) / 134217728 - 1
}

/** How much the next lattice point counts at a place between two, from 0 to 1. */
export function latticeWeight(f: number): number {
  return f * f * f * (f * (6 * f - 15) + 10)
}

function gradientNoise1D(x: number, seed: number): number {
  const index = Math.floor(x)
  const f = x - index
  const weight = latticeWeight(f)
  return latticeHash(index, seed) * f * (1 - weight) + latticeHash(index + 1, seed) * (f - 1) * weight
}

/** Two octaves of one-dimensional gradient noise, about -1 to 1. */
export function smoothNoise(x: number, seed: number): number {
  return ((gradientNoise1D(x, seed) + 0.5 * gradientNoise1D(2.1 * x + 100, seed)) / 1.5) * 2.2
}
