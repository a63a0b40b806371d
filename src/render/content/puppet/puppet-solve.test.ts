import { describe, expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import { fillUncoveredVertices } from './coverage-fill.ts'
import { mapPointThroughMesh } from './map-point-through-mesh.ts'
import { computePinWeights, type PinWeights } from './pin-weights.ts'
import { buildPuppetMesh } from './puppet-mesh.ts'
import { solvePuppetMesh } from './puppet-solve.ts'
import type { AlphaTest, PuppetMesh } from './puppet-types.ts'
import { SmoothSurface } from './smooth-surface.ts'
import { factorSkylineCholesky, solveSkylineCholesky } from './skyline-cholesky.ts'

/** A bar with three pins, and another piece that has none. */
const bar: AlphaTest = (x, y) => (Math.abs(x) <= 150 && Math.abs(y) <= 20 ? 1 : 0)
const stone: AlphaTest = (x, y) => (Math.hypot(x, y - 90) <= 20 ? 1 : 0)
const rest = [
  { x: -130, y: 0 },
  { x: 0, y: 0 },
  { x: 130, y: 0 },
]

const mesh = runStepsSync(
  buildPuppetMesh({
    bounds: { x: -160, y: -40, w: 320, h: 160 },
    triangles: 300,
    pins: rest,
    alphaAt: (x, y) => Math.max(bar(x, y), stone(x, y)),
    coverage: { x: -300, y: -200, w: 600, h: 480 },
  }),
)!
const hold = runStepsSync(computePinWeights(mesh, rest))

const bend = (places: number[], by: PinWeights = hold) =>
  runStepsSync(solvePuppetMesh(mesh, by, Float32Array.from(places)))

function placeNear(places: Float32Array, x: number, y: number, { verts }: Pick<PuppetMesh, 'verts'> = mesh) {
  let [nearest, least] = [0, Infinity]
  for (let vertex = 0; vertex < verts.length / 2; vertex++) {
    const distance = Math.hypot(verts[2 * vertex]! - x, verts[2 * vertex + 1]! - y)
    if (distance < least) [nearest, least] = [vertex, distance]
  }
  const from = { x: verts[2 * nearest]!, y: verts[2 * nearest + 1]! }
  return { from, dx: places[2 * nearest]! - from.x, dy: places[2 * nearest + 1]! - from.y }
}

/** How large the smallest triangle of the shape is, compared with itself at rest. */
function worstArea(places: Float32Array): number {
  const area = (verts: Float32Array, k: number) => {
    const [a, b, c] = [2 * mesh.tris[k]!, 2 * mesh.tris[k + 1]!, 2 * mesh.tris[k + 2]!]
    return (
      (verts[b]! - verts[a]!) * (verts[c + 1]! - verts[a + 1]!) -
      (verts[b + 1]! - verts[a + 1]!) * (verts[c]! - verts[a]!)
    )
  }
  let worst = Infinity
  for (let k = 0; k < mesh.coreIndexCount; k += 3) worst = Math.min(worst, area(places, k) / area(mesh.verts, k))
  return worst
}

describe('a puppet', () => {
  it('moves as a whole with its pins; pieces without a pin stay', () => {
    const moved = bend([-120, 7, 10, 7, 140, 7])
    expect(placeNear(moved, 100, 15).dx).toBeCloseTo(10, 3)
    expect(placeNear(moved, 100, 15).dy).toBeCloseTo(7, 3)
    expect(placeNear(moved, 0, 90)).toMatchObject({ dx: 0, dy: 0 })
  })

  it.each([3, 5])('bends a line of %d px as well, and leaves a loose one where it is', (thickness) => {
    const isOn = (x: number, y: number, middle: number) => Math.abs(x) <= 150 && Math.abs(y - middle) <= thickness / 2
    const thin = runStepsSync(
      buildPuppetMesh({
        bounds: { x: -160, y: -10, w: 320, h: 60 },
        triangles: 300,
        pins: rest,
        alphaAt: (x, y) => (isOn(x, y, 0) || isOn(x, y, 30) ? 1 : 0),
        coverage: { x: -300, y: -200, w: 600, h: 480 },
      }),
    )!
    const places = runStepsSync(
      solvePuppetMesh(thin, runStepsSync(computePinWeights(thin, rest)), Float32Array.of(-130, 0, 0, -40, 130, 0)),
    )
    for (const x of [-65, 65]) {
      const { dy } = placeNear(places, x, 0, thin)
      expect(dy).toBeGreaterThan(-32)
      expect(dy).toBeLessThan(-8)
      expect(Math.abs(placeNear(places, x, 30, thin).dy)).toBeLessThan(0.01)
    }
  })

  it('turns without being stretched', () => {
    const moved = bend([0, -130, 0, 0, 0, 130])
    for (const [x, y] of [
      [60, 15],
      [-100, -10],
      [140, 18],
    ] as const) {
      const { from, dx, dy } = placeNear(moved, x, y)
      expect(Math.hypot(from.x + dx + from.y, from.y + dy - from.x)).toBeLessThan(0.5)
    }
  })

  it('bends between its pins and keeps its length and thickness', () => {
    const moved = bend([-110, 0, 0, -60, 110, 0])
    expect(placeNear(moved, 0, 0)).toMatchObject({ dx: 0, dy: -60 })
    const top = placeNear(moved, 65, -20)
    const bottom = placeNear(moved, 65, 20)
    expect(Math.hypot(top.dx - bottom.dx, top.dy - bottom.dy - 40)).toBeGreaterThan(35)
    expect(Math.hypot(top.dx - bottom.dx, top.dy - bottom.dy - 40)).toBeLessThan(46)
  })

  it.each([
    ['pulled far out', [-130, 0, 0, 0, 400, -300]],
    ['crossed', [130, 0, 0, 30, -130, 0]],
    ['pushed to one place', [0, 0, 1, 0, 2, 0]],
  ])('has no triangles that are turned over to be seen when its pins are %s', (_name, places) => {
    const moved = bend(places)
    expect(moved.every(Number.isFinite)).toBe(true)
    expect(worstArea(moved)).toBeGreaterThan(-0.05)
  })

  it('answers the same array until something changes, also after it was stopped', () => {
    const pins = Float32Array.of(-130, 0, 0, -40, 130, 0)
    const first = bend([...pins])
    expect(bend([...pins])).toBe(first)
    const stopped = solvePuppetMesh(mesh, hold, Float32Array.of(-130, 0, 0, 40, 130, 0))
    stopped.next()
    stopped.return(first)
    const other = bend([-130, 0, 0, 40, 130, 0])
    expect(placeNear(other, 0, 0).dy).toBe(40)
  })

  it('bends nearly the same when its system is too large to be factored', () => {
    const relaxed = bend([-130, 0, 0, -40, 130, 0], { ...hold, factor: null })
    const solved = bend([-130, 0, 0, -40, 130, 0])
    const { dx, dy } = placeNear(relaxed, 70, 0)
    const exact = placeNear(solved, 70, 0)
    expect(Math.hypot(dx - exact.dx, dy - exact.dy)).toBeLessThan(2)
  })

  it('carries its surroundings along', () => {
    const pins = Float32Array.of(-130, -50, 0, -50, 130, -20)
    const solved = bend([...pins])
    const filled = runStepsSync(fillUncoveredVertices(mesh, solved, hold, pins))
    expect(filled.subarray(0, 20)).toEqual(solved.subarray(0, 20))
    expect(runStepsSync(fillUncoveredVertices(mesh, solved, hold, pins))).toBe(filled)
    expect(placeNear(filled, -130, -60, mesh.coverage!).dy).toBeCloseTo(-50, -1)
    expect(runStepsSync(fillUncoveredVertices({ ...mesh, coverage: null }, solved, hold, pins))).toBe(solved)
  })
})

describe('the surface that is drawn', () => {
  const surface = new SmoothSurface(mesh)

  it('is the mesh itself at rest, and runs through its vertices when it is bent', () => {
    const { verts } = mesh.coverage!
    const flat = surface.bend(verts)
    expect(Math.max(...flat.map((value, index) => Math.abs(value - surface.rest[index]!)))).toBeLessThan(1e-3)
    const pins = Float32Array.of(-130, 0, 0, -60, 130, 0)
    const places = runStepsSync(fillUncoveredVertices(mesh, bend([...pins]), hold, pins))
    expect(surface.bend(places).subarray(0, places.length)).toEqual(places)
  })

  it('leads a point of the bent layer back to where it was', () => {
    const pins = Float32Array.of(-130, 0, 0, -60, 130, 0)
    const places = runStepsSync(fillUncoveredVertices(mesh, bend([...pins]), hold, pins))
    const bent = surface.bend(places)
    const back = mapPointThroughMesh(surface.rest, bent, surface.tris, 0, -60)!
    expect(Math.hypot(back.x, back.y)).toBeLessThan(1e-3)
    expect(mapPointThroughMesh(surface.rest, bent, surface.tris, 0, 5000)).toBeNull()
  })

  it('curves: a layer rolled up has round edges, not those of triangles', () => {
    const radius = 150 / Math.PI
    const roll = (places: Float32Array) =>
      places.map((_value, index) => {
        const [x, y] = [places[index - (index % 2)]!, places[index - (index % 2) + 1]!]
        return index % 2 === 0 ? (radius - y) * Math.sin(x / radius) : (radius - y) * Math.cos(x / radius)
      })
    const isOnBar = (index: number) => bar(surface.rest[2 * index]!, surface.rest[2 * index + 1]!) > 0
    const inside = Array.from({ length: surface.rest.length / 2 }, (_, index) => index).filter(isOnBar)
    const exact = roll(surface.rest)
    const errorOf = (places: Float32Array) =>
      inside.reduce(
        (sum, k) => sum + Math.hypot(places[2 * k]! - exact[2 * k]!, places[2 * k + 1]! - exact[2 * k + 1]!),
        0,
      )
    const curved = surface.bend(roll(mesh.coverage!.verts))
    expect(errorOf(curved) / inside.length).toBeLessThan(0.1)
  })
})

describe('the factor of a sparse system', () => {
  /** Each row is tied to the next but one, so that the rows have to be put in order. */
  function chain(count: number, diagonal: number) {
    const cols: number[] = []
    const rowStart = [0]
    for (let row = 0; row < count; row++) {
      cols.push(...[row - 2, row + 2].filter((other) => other >= 0 && other < count))
      rowStart.push(cols.length)
    }
    const values = new Float64Array(cols.length).fill(-1)
    const diag = new Float64Array(count).fill(diagonal)
    return { diag, rowStart: Int32Array.from(rowStart), cols: Int32Array.from(cols), values }
  }

  it('solves it for two right-hand sides', () => {
    const matrix = chain(9, 2.5)
    const factor = runStepsSync(factorSkylineCholesky(matrix))!
    expect(factor.values.length).toBe(9 + 7)
    const wanted = Float64Array.from({ length: 9 }, (_, row) => row * row - 3)
    const right = wanted.map((value, row) => {
      let sum = matrix.diag[row]! * value
      for (let e = matrix.rowStart[row]!; e < matrix.rowStart[row + 1]!; e++) sum -= wanted[matrix.cols[e]!]!
      return sum
    })
    const [x, y] = [new Float64Array(9), new Float64Array(9)]
    solveSkylineCholesky(
      factor,
      right,
      right.map((value) => -value),
      x,
      y,
    )
    wanted.forEach((value, row) => {
      expect(x[row]).toBeCloseTo(value, 9)
      expect(y[row]).toBeCloseTo(-value, 9)
    })
  })

  it('is refused for systems without a definite answer', () => {
    expect(runStepsSync(factorSkylineCholesky(chain(4, 1)))).toBeNull()
  })
})
