import type { Rect } from '../../../document/records/value-types.ts'

// All places are in the layer's own pixels. Points stand in arrays as pairs of x and y, triangles as triples of vertex
// numbers. A value is replaced when it changes and never written to, so that whoever keeps one can compare it.

/** The layer's alpha at a place, from 0 to 1. */
export type AlphaTest = (x: number, y: number) => number

/** From this alpha on a place belongs to the layer's shape. */
export const SOLID_ALPHA = 0.5 / 255

/** What a puppet's pins bend. */
export interface PuppetMesh {
  /** At rest. A pin within the mesh has a vertex exactly on it. */
  verts: Float32Array
  /** First those that cover the shape, then those of the band round it. */
  tris: Uint16Array
  /** How many entries of `tris` cover the shape. */
  coreIndexCount: number
  /** The neighbours of vertex v are the entries of `adj` from `adjStart[v]` to before `adjStart[v + 1]`. */
  adj: Int32Array
  adjStart: Int32Array
  /** 1 for vertices on the layer's shape. */
  solid: Uint8Array
  /** 1 for those and for the ones that the shape reaches across a triangle. */
  support: Uint8Array
  /** Which solid vertices each other one follows; null when all are solid. */
  blend: BlendRows | null
  /** Null when it would have too many vertices. */
  coverage: PuppetCoverage | null
}

/** The entries of vertex v stand from `start[v]` to before `start[v + 1]`. */
export interface BlendRows {
  start: Int32Array
  to: Int32Array
  weights: Float32Array
}

/** The mesh with everything round it that moves along. */
export interface PuppetCoverage {
  bounds: Rect
  /** The mesh's own vertices come first. */
  verts: Float32Array
  tris: Uint16Array
  /** The vertices on the mesh's outer edge, ascending. */
  boundary: Uint16Array
}
