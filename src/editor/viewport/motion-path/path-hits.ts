import type { Vec2 } from '../../../document/records/value-types.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { type PathPoint, placeOfLayer, selectedKeyIds } from './path-entries.ts'
import type { ShownPath, TangentSide } from './path-geometry.ts'

/** A keyframe, or the end of one of its handles. */
export interface PathHit extends PathPoint {
  at: Vec2
  side?: TangentSide
  isSelected: boolean
}

/**
 * What is nearest to a point, within `reach` composition pixels. Of keyframes at one place, as those of a layer and its
 * duplicate are, a selected one counts first, then the one on top.
 */
export function nearestOnPaths(
  paths: readonly ShownPath[],
  selection: readonly KeyframeRef[],
  point: Vec2,
  reach: number,
): PathHit | null {
  let nearest: PathHit | null = null
  let least = reach * reach
  const squaredDistance = ({ x, y }: Vec2) => (x - point.x) ** 2 + (y - point.y) ** 2
  function offer(hit: PathHit) {
    const distance = squaredDistance(hit.at)
    if (distance === least && nearest?.isSelected && !hit.isSelected) return
    nearest = hit
    least = distance
  }

  for (const { entry, geometry } of paths) {
    const selected = selectedKeyIds(selection, entry)
    for (const { key, side, end } of selected.size > 0 ? geometry.handles : []) {
      if (squaredDistance(end) <= least && selected.has(key.id)) offer({ entry, key, side, at: end, isSelected: true })
    }
    geometry.places.forEach((at, index) => {
      if (!(squaredDistance(at) <= least)) return
      const key = geometry.keys[index]!
      offer({ entry, key, at, isSelected: selected.has(key.id) })
    })
  }
  return nearest
}

/** In screen pixels, what rounding may put between a layer and the keyframe that it rests at. */
const SAME_PLACE = 0.5

/** Whether one of the layers itself stands as near to the point as the keyframe does, as where it rests between moves. */
export function isLayerAsNear(
  paths: readonly ShownPath[],
  { at }: PathHit,
  point: Vec2,
  time: number,
  scale: number,
): boolean {
  const distance = Math.hypot(at.x - point.x, at.y - point.y) + SAME_PLACE / scale
  return paths.some(({ entry }) => {
    const place = placeOfLayer(entry, time)
    return place !== null && Math.hypot(place.x - point.x, place.y - point.y) <= distance
  })
}
