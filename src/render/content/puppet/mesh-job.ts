import type { AlphaTest } from './puppet-types.ts'
import type { VertexLinks } from './vertex-links.ts'

/** A mesh whose vertices are being tied together. */
export interface MeshJob {
  verts: Float32Array
  tris: Uint16Array
  coreIndexCount: number
  alphaAt: AlphaTest
  solid: Uint8Array
  support: Uint8Array
  links: VertexLinks
}

/** For meshes, whose vertices have 16 bits. */
export function shortEdgeKey(a: number, b: number): number {
  return a < b ? a * 65536 + b : b * 65536 + a
}
