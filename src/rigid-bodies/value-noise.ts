import { clamp } from '../base/clamp.ts'

/** Not a whole number, so that the lattices of the octaves don't line up. */
const OCTAVE_FREQUENCY_STEP = 2.07

/** 0 to 1. Every product wraps at 32 bits. */
function latticeHash3(i: number, j: number, k: number): number {
  let hash = (Math.imul(i, 374761393) + Math.imul(j, 668265263) + Math.imul(k, 2147483647)) | 0
  hash = Math.imul(hash ^ (hash >>> 13), 1274126177)
  return ((hash ^ (hash >>> 16)) >>> 0) / 4294967295
}

function blend(from: number, to: number, fraction: number): number {
  return from + (to - from) * fraction * fraction * (3 - 2 * fraction)
}

function latticeNoise(x: number, y: number, z: number): number {
  const [i, j, k] = [Math.floor(x), Math.floor(y), Math.floor(z)]
  const row = (atY: number, atZ: number) => blend(latticeHash3(i, atY, atZ), latticeHash3(i + 1, atY, atZ), x - i)
  const plane = (atZ: number) => blend(row(j, atZ), row(j + 1, atZ), y - j)
  return 2 * blend(plane(k), plane(k + 1), z - k) - 1
}

/** Smooth, from −1 to 1. `complexity` counts the octaves. */
export function valueNoise3(x: number, y: number, z: number, complexity: number): number {
  let sum = 0
  let amplitudes = 0
  let amplitude = 1
  let frequency = 1
  for (let octave = clamp(Math.round(complexity), 1, 4); octave > 0; octave--) {
    sum += amplitude * latticeNoise(x * frequency, y * frequency, z * frequency)
    amplitudes += amplitude
    amplitude /= 2
    frequency *= OCTAVE_FREQUENCY_STEP
  }
  return sum / amplitudes
}
