import { quadsOverlap } from '../../../document/geometry/box-overlap.ts'
import { vectorDistance } from '../../../document/geometry/vectors.ts'
import { regionContains } from '../../../document/paths/regions.ts'
import type { Region, RegionRing } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { ringPoints } from '../../../rigid-bodies/colliders/convex-parts.ts'
import type { ViewportScene } from './viewport-scene.ts'

/** In screen pixels. */
const FIELD_PICK_RADIUS = 9

/** The layer under a point of the composition. The nulls of fields lie above the bodies. */
export function pickLayer({ shapes, fields }: ViewportScene, point: Vec2, scale: number): string | null {
  const distance = ({ origin }: { origin: Vec2 }) => vectorDistance(origin, point)
  const [nearest] = fields
    .filter((field) => field.opacity > 0 && distance(field) <= FIELD_PICK_RADIUS / scale)
    .sort((a, b) => distance(a) - distance(b))
  return (nearest ?? shapes.find(({ region }) => regionContains(region, point)))?.layerId ?? null
}

function ringTouchesRect(ring: RegionRing, min: Vec2, max: Vec2): boolean {
  const points = ringPoints(ring)
  return points.some((point, i) => quadsOverlap([points.at(i - 1)!, point], min, max))
}

/** The layers that a rectangle between two points of the composition meets. Holes don't count. */
export function layersInRect({ shapes, fields }: ViewportScene, from: Vec2, to: Vec2): string[] {
  const min = { x: Math.min(from.x, to.x), y: Math.min(from.y, to.y) }
  const max = { x: Math.max(from.x, to.x), y: Math.max(from.y, to.y) }
  const meets = (region: Region) =>
    regionContains(region, min) || region.flat().some((ring) => ringTouchesRect(ring, min, max))
  return [
    ...fields.filter(({ opacity, origin }) => opacity > 0 && quadsOverlap([origin], min, max)),
    ...shapes.filter(({ region }) => meets(region)),
  ].map(({ layerId }) => layerId)
}
