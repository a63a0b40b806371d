import { isImmovable, type PhysicsBody } from './physics-body.ts'
import { strokeThickness } from './stroke-thickness.ts'
import { boundsOverlap, worldPartsOf } from './world-parts.ts'

/** Of the thinner body's strokes. Two bodies that came closer by more at once could pass through each other. */
const LONGEST_APPROACH_SHARE = 0.4
const MAX_REFINEMENT = 8

/** Into how many steps a substep of that duration has to be cut, so that moving bodies meet before they cross. */
export function refinementFor(bodies: readonly PhysicsBody[], duration: number): number {
  const moving = bodies.filter((body) => !isImmovable(body))
  let refinement = 1
  for (const [i, a] of moving.entries()) {
    for (const b of moving.slice(i + 1)) {
      const approach = Math.hypot(a.velocity.x - b.velocity.x, a.velocity.y - b.velocity.y) * duration
      const thickness = Math.min(strokeThickness(a.parts), strokeThickness(b.parts))
      const needed = Math.ceil(approach / (LONGEST_APPROACH_SHARE * thickness))
      if (needed > refinement && canMeet(a, b, approach)) refinement = needed
    }
  }
  return Math.min(refinement, MAX_REFINEMENT)
}

function canMeet(a: PhysicsBody, b: PhysicsBody, approach: number): boolean {
  const { minX, minY, maxX, maxY } = worldPartsOf(a)
  const around = { minX: minX - approach, minY: minY - approach, maxX: maxX + approach, maxY: maxY + approach }
  return boundsOverlap(around, worldPartsOf(b))
}
