import type { PhysicsBody } from './physics-body.ts'
import { maxSeparation } from './polygon-contact.ts'
import { boundsOverlap, forEachNearPart, worldPartsOf } from './world-parts.ts'

/** Of a body's shorter side: on a longer way it looks for what is there. */
const UNSEEN_SHARE = 1 / 3
const MAX_LOOKS = 64
/** In pixels. What slides along a row of bodies dips less into the next one. */
const LEAST_DEPTH = 1

/** No point of the body is faster. */
export function topSpeed(body: PhysicsBody): number {
  const { minX, minY, maxX, maxY } = worldPartsOf(body)
  const reach = Math.hypot(maxX - minX, maxY - minY)
  return Math.hypot(body.velocity.x, body.velocity.y) + Math.abs(body.angularVelocity) * reach
}

/** For one substep. A fast body stops in the first obstacle that it meets: it would else jump over a thin one. */
export function moveBody(body: PhysicsBody, duration: number, obstacles: readonly PhysicsBody[]) {
  const { position, velocity } = body
  const { minX, minY, maxX, maxY } = worldPartsOf(body)
  const start = { x: position.x, y: position.y }
  const way = { x: velocity.x * duration, y: velocity.y * duration }
  if (body.canRotate) body.angle += body.angularVelocity * duration
  else body.angularVelocity = 0

  const looks = Math.hypot(way.x, way.y) / (UNSEEN_SHARE * Math.min(maxX - minX, maxY - minY))
  if (looks > 1) {
    const swept = {
      minX: minX + Math.min(0, way.x),
      minY: minY + Math.min(0, way.y),
      maxX: maxX + Math.max(0, way.x),
      maxY: maxY + Math.max(0, way.y),
    }
    const ahead = obstacles.filter(
      (obstacle) => boundsOverlap(swept, worldPartsOf(obstacle)) && !isWithin(body, obstacle),
    )
    const count = ahead.length > 0 ? Math.min(MAX_LOOKS, Math.ceil(looks)) : 0
    for (let look = 1; look < count; look++) {
      position.x = start.x + (way.x * look) / count
      position.y = start.y + (way.y * look) / count
      if (ahead.some((obstacle) => isWithin(body, obstacle))) return
    }
  }
  position.x = start.x + way.x
  position.y = start.y + way.y
}

function isWithin(body: PhysicsBody, obstacle: PhysicsBody): boolean {
  let isDeep = false
  forEachNearPart(worldPartsOf(body), worldPartsOf(obstacle), (a, b) => {
    isDeep ||= maxSeparation(a, b, -LEAST_DEPTH) !== null && maxSeparation(b, a, -LEAST_DEPTH) !== null
  })
  return isDeep
}
