import { type Bounds, boundsOfPoints, cornersOf, uniteBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite, asPoint } from '../catalogue/param-values.ts'

// Where the copies show that an array makes of a layer, in layer pixels.

const RADIANS = Math.PI / 180
const MOST_COPIES = 512

interface Place {
  at: Vec2
  angle: number
}

/** `pivot` is the point of the layer that comes to lie at each place. */
function copiedBounds(
  local: Bounds,
  params: EvaluatedParams,
  copies: number,
  pivot: Vec2,
  placeOf: (index: number) => Place,
): Bounds {
  const step = Math.max(0.01, asFinite(params['scaleStep'], 100) / 100)
  const corners = cornersOf(local)
  let all = local
  for (let index = 0; index < copies; index++) {
    const { at, angle } = placeOf(index)
    const scale = Math.min(1e4, step ** index)
    const [cos, sin] = [Math.cos(angle) * scale, Math.sin(angle) * scale]
    const moved = corners.map(({ x, y }) => {
      const [dx, dy] = [x - pivot.x, y - pivot.y]
      return { x: at.x + dx * cos - dy * sin, y: at.y + dx * sin + dy * cos }
    })
    all = uniteBounds(all, boundsOfPoints(moved))
  }
  return all
}

function copyCount(params: EvaluatedParams, standard: number): number {
  return Math.min(MOST_COPIES, Math.max(1, Math.round(asFinite(params['copies'], standard))))
}

export function linearArrayBounds(local: Bounds, params: EvaluatedParams): Bounds {
  const offset = asPoint(params['offset'], { x: 120, y: 0 })
  const anchor = asPoint(params['anchor'])
  const turn = asFinite(params['rotation']) * RADIANS
  return copiedBounds(local, params, copyCount(params, 3), anchor, (index) => ({
    at: { x: anchor.x + offset.x * index, y: anchor.y + offset.y * index },
    angle: turn * index,
  }))
}

export function radialArrayBounds(local: Bounds, params: EvaluatedParams): Bounds {
  const copies = copyCount(params, 6)
  const center = asPoint(params['center'])
  const radius = asFinite(params['radius'], 200)
  const step = asFinite(params['autoStep'], 1) > 0.5 ? 360 / copies : asFinite(params['angleStep'], 60)
  const isTurned = asFinite(params['orient'], 1) > 0.5
  return copiedBounds(local, params, copies, center, (index) => {
    const angle = (asFinite(params['phase']) + step * index) * RADIANS
    const at = { x: center.x + Math.cos(angle) * radius, y: center.y + Math.sin(angle) * radius }
    return { at, angle: isTurned ? angle : 0 }
  })
}
