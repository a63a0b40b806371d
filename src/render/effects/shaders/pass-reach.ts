import type { PictureReach, ShownJob } from '../../../document/effects/effect-types.ts'
import {
  type Bounds,
  boundsOfPoints,
  cornersOf,
  EVERYWHERE,
  mapBounds,
  uniteBounds,
} from '../../../document/geometry/bounds.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'

// What passes say of how far they carry a picture.

type Reads = NonNullable<PictureReach['reads']>
type Length = (params: EvaluatedParams) => number

export const boxOfReach = (x: number, y = x): Bounds => ({ minX: -x, minY: -y, maxX: x, maxY: y })

export const readsAnywhere: Reads = () => EVERYWHERE

/** To all sides of a pixel, in composition pixels. */
export const readsAround =
  (length: Length): Reads =>
  (params, { scale }) =>
    boxOfReach(Math.max(0, length(params)) * scale)

/** To all sides of a place on the layer, in layer pixels. */
export const readsOnLayer =
  (length: Length): Reads =>
  (params, { matrix: [a, b, c, d] }) => {
    const reach = Math.max(0, length(params))
    return boxOfReach(reach * (Math.abs(a) + Math.abs(c)), reach * (Math.abs(b) + Math.abs(d)))
  }

/** For effects that show pixels where they were too. */
export function uniteLocal({ before, place }: ShownJob, local: Bounds): Bounds {
  return uniteBounds(before, mapBounds(place.matrix, local))
}

/** The corners moved away from a point, or towards it. */
export function scaledAbout(local: Bounds, center: Vec2, factor: number): Bounds {
  const move = ({ x, y }: Vec2) => ({ x: center.x + (x - center.x) * factor, y: center.y + (y - center.y) * factor })
  return boundsOfPoints(cornersOf(local).map(move))
}

/** On the other side of a line through a point, whose normal has an angle. */
export function reflectedAbout(local: Bounds, center: Vec2, angleRadians: number): Bounds {
  const normal = { x: Math.cos(angleRadians), y: Math.sin(angleRadians) }
  const reflected = cornersOf(local).map(({ x, y }) => {
    const distance = (x - center.x) * normal.x + (y - center.y) * normal.y
    return { x: x - 2 * distance * normal.x, y: y - 2 * distance * normal.y }
  })
  return boundsOfPoints(reflected)
}

/** The least and greatest a·cos + b·sin for angles up to `half` on both sides of 0. */
export function sweptRange(a: number, b: number, half: number): readonly [min: number, max: number] {
  const size = Math.hypot(a, b)
  const peak = Math.atan2(b, a)
  const [from, to] = [a * Math.cos(half) - b * Math.sin(half), a * Math.cos(half) + b * Math.sin(half)]
  const isWithin = (angle: number) => Math.abs(Math.atan2(Math.sin(angle), Math.cos(angle))) <= half
  return [isWithin(peak + Math.PI) ? -size : Math.min(from, to, a), isWithin(peak) ? size : Math.max(from, to, a)]
}
