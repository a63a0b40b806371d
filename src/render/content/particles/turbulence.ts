/** Unit vectors, along each of which a wave of noise pushes. */
const DIRECTIONS = [0.31, 1.93, 3.72, 5.17].map((angle) => ({ x: Math.cos(angle), y: Math.sin(angle) }))
/** Through all waves and back, so that the flow neither gathers particles nor thins them out. */
const FLUID_MOVES = [0, 1, 2, 3, 2, 1, 0]

function latticeValue(index: number, seed: number): number {
  let hash = Math.imul(index ^ seed, 0x45d9f3b)
  hash = Math.imul(hash ^ (hash >>> 16), 0x45d9f3b)
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 31 - 1
}

function valueNoise(x: number, seed: number): number {
  const index = Math.floor(x)
  const t = x - index
  const from = latticeValue(index, seed)
  return from + (latticeValue(index + 1, seed) - from) * t * t * t * (t * (6 * t - 15) + 10)
}

/** The field that turbulence pushes particles with, at one time. */
export class TurbulenceField {
  readonly #scale: number
  readonly #strength: number
  /** For each direction, where its three octaves have got to. */
  readonly #offsets: Float64Array

  /** `scale` is the size of its whirls in pixels; `time` goes as fast as they change. */
  constructor(strength: number, scale: number, time: number) {
    this.#strength = strength
    this.#scale = scale
    this.#offsets = new Float64Array(3 * DIRECTIONS.length)
    for (const k of DIRECTIONS.keys()) {
      const moved = time * (0.39 + 0.17 * k)
      this.#offsets.set([moved + 17.3 * k, 31.7 - 0.73 * moved, 1.19 * moved - 47.1], 3 * k)
    }
  }

  /** Adds to a velocity what the field does to it in `dt` seconds. */
  push(velocity: { x: number; y: number }, x: number, y: number, dt: number): void {
    for (let k = 0; k < 4; k++) {
      const { x: dx, y: dy } = DIRECTIONS[k]!
      const amount = this.#strength * this.#noise(x, y, k) * dt
      velocity.x += dx * amount
      velocity.y += dy * amount
    }
  }

  /** Carries a position along for `dt` seconds. */
  carry(position: { x: number; y: number }, dt: number): void {
    for (let n = 0; n < 7; n++) {
      const k = FLUID_MOVES[n]!
      const { x: dx, y: dy } = DIRECTIONS[k]!
      const amount = dt * this.#strength * (n === 3 ? 1 : 0.5) * this.#noise(position.x, position.y, k)
      position.x += dx * amount
      position.y += dy * amount
    }
  }

  /** How hard direction `k` pushes. The waves run across it. */
  #noise(x: number, y: number, k: number): number {
    const { x: dx, y: dy } = DIRECTIONS[k]!
    const across = (dx * y - dy * x) / this.#scale
    const offsets = this.#offsets
    const seed = 7919 * (k + 1)
    return (
      0.7 *
      (valueNoise(across + offsets[3 * k]!, seed) +
        0.5 * valueNoise(2.13 * across + offsets[3 * k + 1]!, seed + 101) +
        0.25 * valueNoise(4.37 * across + offsets[3 * k + 2]!, seed + 211))
    )
  }
}
