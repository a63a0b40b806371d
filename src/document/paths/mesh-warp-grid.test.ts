/*
 * Checks how a warp grid is set up from parameters, when it counts as edited, and what mesh it
 * yields. The helpers share one rectangle of 120 by 60, so the default grid of 3 by 3 has cells of
 * 40 by 20, and vertex 1, 1 rests at (-20, -10).
 */
import { describe, expect, it } from 'vitest'
import type { PropertyValue } from '../records/value-types.ts'
import {
  handleDirsAt,
  isMeshWarpEdited,
  isMeshWarpParamId,
  meshWarpAccessor,
  meshWarpGridOf,
  tessellateMeshWarp,
} from './mesh-warp-grid.ts'

const rect = { x: -60, y: -30, w: 120, h: 60 }
const grid = (rows: number, columns = rows) => meshWarpGridOf({ rows, columns }, rect)!
const reader = (params: Record<string, PropertyValue>) => (id: string) => params[id]
const meshOf = (params: Record<string, PropertyValue>, rows = 3, quality = 4, amount = 1) =>
  tessellateMeshWarp(grid(rows), meshWarpAccessor(grid(rows), reader(params)), quality, amount)

describe('mesh-warp grid', () => {
  it('has a rectangle of its own or takes the given one', () => {
    expect(meshWarpGridOf({ rows: 99, meshData: { x: 1, y: 2, w: 3, h: 4 } }, rect)).toEqual({
      rows: 24,
      cols: 3,
      x: 1,
      y: 2,
      w: 3,
      h: 4,
    })
    // A width of 0 makes the stored rectangle unusable, so the fallback is taken.
    expect(meshWarpGridOf({ meshData: { x: 0, y: 0, w: 0, h: 4 } }, rect)).toMatchObject(rect)
    expect(meshWarpGridOf({ meshData: {} }, null)).toBeNull()
  })

  it('is edited only by what its shape can show', () => {
    const isEdited = (params: Record<string, PropertyValue>) => isMeshWarpEdited(grid(3), reader(params))
    // The vertex is off by 0.00005, below the 1e-4 that counts as a move.
    expect(isEdited({ mv_0_0: { x: -60, y: -30.00005 } })).toBe(false)
    expect(isEdited({ mv_0_0: { x: -60, y: -29 } })).toBe(true)
    expect(isEdited({ mh_0_0_0: { x: 20, y: 0 } })).toBe(true)
    // Direction 2 points left, where no edge leaves column 0, so the handle is ignored.
    expect(isEdited({ mh_0_0_2: { x: 20, y: 0 } })).toBe(false)
    expect(handleDirsAt(grid(3), 3, 1)).toEqual([0, 2, 3])
  })

  it('knows its parameters by their ids', () => {
    for (const id of ['mv_0_0', 'mv_12_10', 'mh_1_2_3']) expect(isMeshWarpParamId(id)).toBe(true)
    for (const id of ['mv_1', 'mh_1_2_4', 'mh_1_2', 'mv_1_2_0', 'xmv_1_2']) expect(isMeshWarpParamId(id)).toBe(false)
  })

  it('lies flat at rest, with as many vertices as 16 bits can number', () => {
    const { rest, verts, tris } = meshOf({})
    // Three cells with 4 cuts each give 13 vertices a side: 13 * 13 = 169, and 12 * 12 * 2 = 288
    // triangles.
    expect([rest.length / 2, tris.length / 3]).toEqual([169, 288])
    for (const [i, value] of verts.entries()) expect(value).toBeCloseTo(rest[i]!, 4)
    // The wanted 40 cuts drop to 10, as 11 would need 265 * 265 = 70225 vertices, more than 65535.
    expect(meshOf({}, 24, 40).rest.length / 2).toBe(241 * 241)
    expect(meshOf({}, 10, 40).rest.length / 2).toBe(251 * 251)
  })

  it('follows a moved vertex, by as much as it is asked to', () => {
    // Vertex 1, 1 of the grid is vertex 4, 4 of the mesh. Its edges run on to the neighbours.
    const at = (mesh: { verts: Float32Array }, i: number, j: number) => [
      ...mesh.verts.slice((i * 13 + j) * 2).slice(0, 2),
    ]
    const moved = { mv_1_1: { x: 0, y: 10 } }
    expect(at(meshOf(moved), 4, 4)).toEqual([0, 10])
    expect(at(meshOf(moved, 3, 4, 0.5), 4, 4)).toEqual([-10, 0])
    expect(at(meshOf(moved), 0, 4)).toEqual([-20, -30])
    // Halfway along the edge from y = 10 to y = -10, with level handles at both ends.
    expect(at(meshOf(moved), 4, 6)[1]).toBeCloseTo(0, 5)
    expect(at(meshOf(moved), 2, 2)).not.toEqual([-40, -20])
  })
})
