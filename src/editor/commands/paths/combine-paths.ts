import {
  mergeIntoCompoundPath,
  pathFillRegion,
  pathSetTolerance,
  polygonsToPaths,
  sourceContours,
} from '../../../document/paths/path-objects.ts'
import {
  excludePolygons,
  intersectPolygons,
  subtractPolygons,
  unitePolygons,
} from '../../../document/paths/polygon-operations.ts'
import { withSharedPoints } from '../../../document/paths/shared-points.ts'
import type { Region } from '../../../document/records/geometry-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'

export type BooleanOperation = 'union' | 'subtract' | 'intersect' | 'exclude'

/** What the areas of the paths, the topmost first, give together: an object each, but one path for a union. */
export function combinePaths(operation: BooleanOperation, paths: readonly PathValue[]): PathValue[] {
  const [first] = paths
  if (operation === 'union' && first && paths.length === 1) return [first]
  if (paths.length < 2) return []
  const tolerance = pathSetTolerance(paths)
  const region = combineRegions(operation, withSharedPoints(paths.map((path) => pathFillRegion(path, tolerance))))
  const combined = polygonsToPaths(region, sourceContours(paths), tolerance)
  const merged = operation === 'union' ? mergeIntoCompoundPath(combined) : null
  return merged ? [merged] : combined
}

function combineRegions(operation: BooleanOperation, regions: readonly Region[]): Region {
  if (operation === 'union') return unitePolygons(regions)
  if (operation === 'exclude') return excludePolygons(regions)
  if (operation === 'subtract') return subtractPolygons(regions.at(-1)!, regions.slice(0, -1))
  return regions.some((region) => region.length === 0) ? [] : intersectPolygons(regions)
}
