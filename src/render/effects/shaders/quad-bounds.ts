import { type Bounds, boundsOfPoints, cornersOf, sizeOfBounds } from '../../../document/geometry/bounds.ts'
import { applyHomography } from '../../../document/geometry/matrix-math.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Mat3 } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite, asPoint } from '../catalogue/param-values.ts'

// Where a picture shows once the corners of its layer are moved in perspective.

/** In the order of `cornersOf`. */
type Quad = readonly [upperLeft: Vec2, upperRight: Vec2, lowerRight: Vec2, lowerLeft: Vec2]

const cross = (a: Vec2, b: Vec2) => a.x * b.y - a.y * b.x
const minus = (a: Vec2, b: Vec2): Vec2 => ({ x: a.x - b.x, y: a.y - b.y })

/** From a square with sides of 1 to the corners. */
function squareToQuad([ul, ur, lr, ll]: Quad): Mat3 | null {
  const [d1, d2] = [minus(ur, lr), minus(ll, lr)]
  const sum = { x: ul.x - ur.x - ll.x + lr.x, y: ul.y - ur.y - ll.y + lr.y }
  const den = cross(d1, d2)
  if (Math.abs(den) < 1e-9) return null
  const [g, h] = [cross(sum, d2) / den, cross(d1, sum) / den]
  const right = [ur.x - ul.x + g * ur.x, ur.y - ul.y + g * ur.y, g] as const
  return [...right, ll.x - ul.x + h * ll.x, ll.y - ul.y + h * ll.y, h, ul.x, ul.y, 1]
}

/** Null when some of the picture lies beyond the horizon, or the corners don't span anything. */
function boundsOnQuad(local: Bounds, content: Bounds, quad: Quad): Bounds | null {
  const ontoQuad = squareToQuad(quad)
  const size = sizeOfBounds(content)
  const corners = cornersOf(local).map(({ x, y }) => {
    const inSquare = { x: (x - content.minX) / size.x, y: (y - content.minY) / size.y }
    return ontoQuad && applyHomography(ontoQuad, inSquare, 1e-3)
  })
  return corners.every((corner) => corner !== null) ? boundsOfPoints(corners) : null
}

export function cornerPinBounds(local: Bounds, content: Bounds, params: EvaluatedParams): Bounds | null {
  const ids = ['upperLeft', 'upperRight', 'lowerRight', 'lowerLeft']
  const quad = cornersOf(content).map(({ x, y }, index) => {
    const offset = asPoint(params[ids[index]!])
    return { x: x + offset.x, y: y + offset.y }
  })
  return boundsOnQuad(local, content, quad as unknown as Quad)
}

export function basic3DBounds(local: Bounds, content: Bounds, params: EvaluatedParams): Bounds | null {
  const [pitch, yaw, roll] = ['pitch', 'yaw', 'roll'].map((id) => (asFinite(params[id]) * Math.PI) / 180) as [
    number,
    number,
    number,
  ]
  const strength = Math.min(100, Math.max(0, asFinite(params['perspective'], 50))) / 100
  const size = sizeOfBounds(content)
  const distance = (1.15 * Math.max(size.x, size.y)) / 2
  const center = { x: content.minX + size.x / 2, y: content.minY + size.y / 2 }
  const quad = cornersOf(content).map((corner) => {
    const { x, y } = minus(corner, center)
    const rolled = { x: x * Math.cos(roll) - y * Math.sin(roll), y: x * Math.sin(roll) + y * Math.cos(roll) }
    const depth = rolled.y * Math.sin(pitch)
    const turned = rolled.x * Math.cos(yaw) + depth * Math.sin(yaw)
    const z = depth * Math.cos(yaw) - rolled.x * Math.sin(yaw)
    const scale = distance / Math.max(distance - z * strength, 0.04 * distance)
    return { x: center.x + turned * scale, y: center.y + rolled.y * Math.cos(pitch) * scale }
  })
  return boundsOnQuad(local, content, quad as unknown as Quad)
}
