import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Surface, Walls } from './collisions.ts'
import type { ParticleFrame } from './particle-types.ts'

/** Pairs that are compared, and particles that are placed, before others get a turn. */
const PAIRS_PER_STEP = 100_000
const PARTICLES_PER_STEP = 256

/**
 * Pushes apart the particles of a frame where they overlap, and lets them bounce off each other. Those with a negative
 * radius are left out. Cells of the given size must be as large as the largest particle. None is pushed through
 * a wall.
 */
export function* resolveParticleOverlaps(
  { indices, states }: ParticleFrame,
  radii: Float32Array,
  cellSize: number,
  surface: Surface,
  walls: Walls | null = null,
): Steps<void> {
  const count = indices.length
  const grid = new ParticleGrid(count)
  let pairs = 0
  for (let i = 0; i < count; i++) {
    if (radii[i]! < 0) continue
    const column = Math.floor(states[4 * i]! / cellSize)
    const row = Math.floor(states[4 * i + 1]! / cellSize)
    for (let y = row - 1; y <= row + 1; y++) {
      for (let x = column - 1; x <= column + 1; x++) {
        for (let other = grid.first(x, y); other >= 0; other = grid.next(other, x, y)) {
          separate(states, i, other, radii[i]! + radii[other]!, indices, surface, walls)
          pairs++
        }
      }
    }
    grid.add(i, Math.floor(states[4 * i]! / cellSize), Math.floor(states[4 * i + 1]! / cellSize))
    if (pairs < PAIRS_PER_STEP && (i + 1) % PARTICLES_PER_STEP !== 0) continue
    pairs = 0
    yield
  }
}

function separate(
  states: Float32Array,
  a: number,
  b: number,
  reach: number,
  indices: Uint32Array,
  { bounce, grip }: Surface,
  walls: Walls | null,
) {
  const i = 4 * a
  const k = 4 * b
  let nx = states[k]! - states[i]!
  let ny = states[k + 1]! - states[i + 1]!
  const squared = nx * nx + ny * ny
  if (squared >= reach * reach) return
  const distance = Math.sqrt(squared)
  if (distance > 1e-8) {
    nx /= distance
    ny /= distance
  } else {
    const mixed = Math.imul(73856093, indices[a]!) ^ Math.imul(19349663, indices[b]!)
    const angle = ((mixed >>> 0) / 2 ** 32) * 2 * Math.PI
    nx = Math.cos(angle)
    ny = Math.sin(angle)
  }
  const push = (reach - distance) / 2
  shift(states, i, -nx * push, -ny * push, walls)
  shift(states, k, nx * push, ny * push, walls)
  const vx = states[k + 2]! - states[i + 2]!
  const vy = states[k + 3]! - states[i + 3]!
  const apart = vx * nx + vy * ny
  if (apart >= 0) return
  const along = -(1 + bounce) * apart * 0.5
  const across = (vy * nx - vx * ny) * (1 - grip) * 0.5
  const x = along * nx + across * ny
  const y = along * ny - across * nx
  states[i + 2]! -= x
  states[i + 3]! -= y
  states[k + 2]! += x
  states[k + 3]! += y
}

/** Moves the particle whose state starts at `at`, as far as the walls that it is within let it. */
function shift(states: Float32Array, at: number, dx: number, dy: number, walls: Walls | null) {
  const oldX = states[at]!
  const oldY = states[at + 1]!
  let x = oldX + dx
  let y = oldY + dy
  if (walls?.left && oldX >= 0) x = Math.max(x, 0)
  if (walls?.right && oldX <= walls.width) x = Math.min(x, walls.width)
  if (walls?.top && oldY >= 0) y = Math.max(y, 0)
  if (walls?.bottom && oldY <= walls.height) y = Math.min(y, walls.height)
  states[at] = x
  states[at + 1] = y
}

/** Particles by the cell they were put in, in the order in which they were. Cells with one hash share a chain. */
class ParticleGrid {
  readonly #mask: number
  readonly #heads: Int32Array
  readonly #tails: Int32Array
  readonly #next: Int32Array
  readonly #columns: Int32Array
  readonly #rows: Int32Array

  constructor(count: number) {
    const size = 2 ** Math.ceil(Math.log2(Math.max(2, 2 * count)))
    this.#mask = size - 1
    this.#heads = new Int32Array(size).fill(-1)
    this.#tails = new Int32Array(size)
    this.#next = new Int32Array(count).fill(-1)
    this.#columns = new Int32Array(count)
    this.#rows = new Int32Array(count)
  }

  add(index: number, column: number, row: number): void {
    const chain = this.#chainOf(column, row)
    if (this.#heads[chain]! < 0) this.#heads[chain] = index
    else this.#next[this.#tails[chain]!] = index
    this.#tails[chain] = index
    this.#columns[index] = column
    this.#rows[index] = row
  }

  /** -1 for an empty cell. */
  first(column: number, row: number): number {
    return this.#search(this.#heads[this.#chainOf(column, row)]!, column, row)
  }

  next(index: number, column: number, row: number): number {
    return this.#search(this.#next[index]!, column, row)
  }

  #search(start: number, column: number, row: number): number {
    let index = start
    while (index >= 0 && (this.#columns[index] !== column || this.#rows[index] !== row)) index = this.#next[index]!
    return index
  }

  #chainOf(column: number, row: number): number {
    return (Math.imul(column, 73856093) ^ Math.imul(row, 19349663)) & this.#mask
  }
}
