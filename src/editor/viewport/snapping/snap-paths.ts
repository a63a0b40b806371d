import { drawnMatrix2D } from '../../../document/layers/layer-placement.ts'
import { straightCubic } from '../../../document/paths/bezier.ts'
import { simplifyRegions, transformRegions } from '../../../document/paths/regions.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { RegionRing } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { layerSnapRegion } from '../../../rigid-bodies/colliders/collider-source.ts'
import type { SnapPath } from './snap-types.ts'

/** The outlines of what is seen of a layer, in the composition. */
export function layerSnapPaths(comp: Composition, project: Project, layer: Layer, t: number): SnapPath[] {
  const visible = layerSnapRegion(comp, project, layer, t)
  if (visible.length === 0) return []
  const region = simplifyRegions(transformRegions(visible, drawnMatrix2D(comp, layer, t)), 1e-7)
  return region.flatMap((polygon, polygonIndex) =>
    polygon.flatMap((ring, ringIndex) => {
      if (ring.length === 0) return []
      const id = `${layer.id}:visible:${polygonIndex}:${ringIndex}`
      return { id, ...ringOutline(ring), region, hole: ringIndex > 0 }
    }),
  )
}

function ringOutline(ring: RegionRing): Pick<SnapPath, 'vertices' | 'segments'> {
  const vertices = ring.map(([x, y]) => ({ x, y }))
  const segments = vertices.map((from, index) => straightCubic(from, vertices[(index + 1) % vertices.length]!))
  return { vertices, segments }
}
