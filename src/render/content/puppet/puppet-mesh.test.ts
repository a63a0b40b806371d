import { describe, expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import { buildPuppetMesh, type PuppetMeshWishes } from './puppet-mesh.ts'
import { type AlphaTest, type PuppetMesh, SOLID_ALPHA } from './puppet-types.ts'

const disc =
  (cx: number, cy: number, radius: number): AlphaTest =>
  (x, y) =>
    Math.min(1, Math.max(0, radius + 0.5 - Math.hypot(x - cx, y - cy)))
const both =
  (...parts: AlphaTest[]): AlphaTest =>
  (x, y) =>
    Math.max(...parts.map((part) => part(x, y)))

const bounds = { x: -100, y: -60, w: 200, h: 120 }
const coverage = { x: -200, y: -160, w: 400, h: 320 }

function build(wishes: Partial<PuppetMeshWishes>): PuppetMesh | null {
  return runStepsSync(buildPuppetMesh({ bounds, triangles: 200, pins: [], alphaAt: () => 0, coverage, ...wishes }))
}

function placeOf({ verts }: Pick<PuppetMesh, 'verts'>, vertex: number) {
  return { x: verts[2 * vertex]!, y: verts[2 * vertex + 1]! }
}

function areaOf(verts: Float32Array, tris: Uint16Array, from = 0, to = tris.length): number {
  let sum = 0
  for (let k = from; k < to; k += 3) {
    const [a, b, c] = [0, 1, 2].map((corner) => placeOf({ verts }, tris[k + corner]!)) as [Pt, Pt, Pt]
    sum += Math.abs((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) / 2
  }
  return sum
}
type Pt = { x: number; y: number }

/** Which vertices hang together. */
function pieces({ adj, adjStart, solid }: PuppetMesh): number[][] {
  const seen = new Set<number>()
  return [...solid.keys()].flatMap((start) => {
    if (!solid[start] || seen.has(start)) return []
    const piece = [start]
    seen.add(start)
    for (const vertex of piece) {
      for (const other of adj.subarray(adjStart[vertex], adjStart[vertex + 1])) {
        if (solid[other] && !seen.has(other)) piece.push(other)
        seen.add(other)
      }
    }
    return [piece]
  })
}

describe('the mesh of a puppet', () => {
  it('follows the outline of what is visible, holes included, and covers everything round it once', () => {
    const ring: AlphaTest = (x, y) => Math.min(disc(0, 0, 50)(x, y), 1 - disc(0, 0, 20)(x, y))
    const mesh = build({ alphaAt: ring })!
    const area = Math.PI * (50 ** 2 - 20 ** 2)
    const covered = areaOf(mesh.verts, mesh.tris, 0, mesh.coreIndexCount)
    expect(covered).toBeGreaterThan(area)
    expect(covered).toBeLessThan(1.08 * area)
    expect(mesh.coreIndexCount / 3).toBeGreaterThan(100)
    expect(areaOf(mesh.coverage!.verts, mesh.coverage!.tris)).toBeCloseTo(400 * 320, -1)
    expect(mesh.coverage!.verts.subarray(0, mesh.verts.length)).toEqual(mesh.verts)
  })

  it('has a vertex on each pin, and smaller triangles near it', () => {
    const pins = [
      { x: -60, y: 10 },
      { x: 500, y: 0 },
      { x: NaN, y: 0 },
    ]
    const mesh = build({ alphaAt: () => 1, pins })!
    const places = [...mesh.solid.keys()].map((vertex) => placeOf(mesh, vertex))
    expect(places.filter(({ x, y }) => x === -60 && y === 10)).toHaveLength(1)
    const count = (cx: number) => places.filter(({ x, y }) => Math.hypot(x - cx, y - 10) < 25).length
    expect(count(-60)).toBeGreaterThan(1.5 * count(60))
  })

  it('ties pieces together that faint pixels connect, and only those', () => {
    const apart = both(disc(-50, 0, 30), disc(50, 0, 30))
    expect(pieces(build({ alphaAt: apart })!)).toHaveLength(2)
    const link: AlphaTest = (x, y) => (Math.abs(y) < 5 && Math.abs(x) < 40 ? 0.4 * SOLID_ALPHA : 0)
    expect(pieces(build({ alphaAt: both(apart, link) })!)).toHaveLength(1)
  })

  it('binds everything outside of the shape to the part of it that is near', () => {
    const mesh = build({ alphaAt: both(disc(-45, 0, 30), disc(45, 0, 30)) })!
    const { start, to, weights } = mesh.blend!
    const rows = [...mesh.solid.keys()].map((vertex) => ({
      x: placeOf(mesh, vertex).x,
      isSolid: mesh.solid[vertex] === 1,
      targets: [...to.subarray(start[vertex], start[vertex + 1])],
      sum: weights.subarray(start[vertex], start[vertex + 1]).reduce((total, weight) => total + weight, 0),
    }))
    const wrong = rows.filter(({ x, isSolid, targets, sum }) => {
      if (isSolid) return targets.length > 0
      const crosses = Math.abs(x) > 20 && targets.some((target) => placeOf(mesh, target).x * x < 0)
      return crosses || Math.abs(sum - 1) > 1e-5
    })
    expect(wrong).toEqual([])
  })

  it('is a small disc round a pin on an empty layer, and nothing without one', () => {
    expect(build({})).toBeNull()
    expect(build({ alphaAt: () => 1, bounds: { ...bounds, w: 0.5 } })).toBeNull()
    const mesh = build({ pins: [{ x: 20, y: 0 }], visible: null })!
    expect([...mesh.solid].filter(Boolean)).toHaveLength(1)
  })

  it('is the same when only the visible part is looked at', () => {
    const alphaAt = disc(30, 10, 25)
    const whole = build({ alphaAt, pins: [{ x: 30, y: 10 }] })!
    const part = build({ alphaAt, pins: [{ x: 30, y: 10 }], visible: { x: 4, y: -16, w: 52, h: 52 } })!
    expect(part.coreIndexCount / whole.coreIndexCount).toBeCloseTo(1, 1)
    expect(areaOf(part.verts, part.tris)).toBeCloseTo(areaOf(whole.verts, whole.tris), -2)
  })
})
