import { clamp } from '../../base/clamp.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import {
  canAffectEachOther,
  capVelocity,
  effectiveInvInertia,
  effectiveInvMass,
  type PhysicsBody,
  wakePair,
} from './physics-body.ts'
import { polygonContact, type Touch } from './polygon-contact.ts'
import { forEachNearPair, forEachNearPart } from './world-parts.ts'

/** Resting bodies stay this deep in each other, so that their contacts don't come and go. */
export const PENETRATION_SLOP = 0.06
/** Of the penetration, undone in each substep. */
const BIAS_SHARE = 0.22
const MAX_BIASED_PENETRATION = 1
/** Slower impacts don't bounce. */
const BOUNCE_SPEED = 40

/** Lives for one substep; its impulses add up over the iterations. */
export class ContactPoint {
  private readonly a: PhysicsBody
  private readonly b: PhysicsBody
  private readonly normal: Vec2
  /** From each body's centre to the point. */
  private readonly ra: Vec2
  private readonly rb: Vec2
  private readonly normalMass: number
  private readonly tangentMass: number
  private readonly friction: number
  /** The speed at which the bodies are to part: their bounce, and the way out of each other. */
  private readonly targetVelocity: number
  private normalImpulse = 0
  private tangentImpulse = 0

  constructor(a: PhysicsBody, b: PhysicsBody, { normal, point, separation }: Touch, duration: number) {
    this.a = a
    this.b = b
    this.normal = normal
    this.ra = { x: point.x - a.position.x, y: point.y - a.position.y }
    this.rb = { x: point.x - b.position.x, y: point.y - b.position.y }
    this.normalMass = this.effectiveMass(normal.x, normal.y)
    this.tangentMass = this.effectiveMass(-normal.y, normal.x)
    this.friction = Math.sqrt(a.friction * b.friction)
    const bias = (BIAS_SHARE / duration) * clamp(-separation - PENETRATION_SLOP, 0, MAX_BIASED_PENETRATION)
    const approach = -this.relativeVelocity(normal.x, normal.y)
    this.targetVelocity = bias + (approach > BOUNCE_SPEED ? Math.max(a.restitution, b.restitution) * approach : 0)
  }

  /** One iteration: the push along the normal, then friction. */
  solve() {
    const { x, y } = this.normal
    const missing = this.targetVelocity - this.relativeVelocity(x, y)
    const push = Math.max(0, this.normalImpulse + missing * this.normalMass)
    this.applyImpulse(x, y, push - this.normalImpulse)
    this.normalImpulse = push

    const limit = this.friction * push
    const grip = clamp(this.tangentImpulse - this.relativeVelocity(-y, x) * this.tangentMass, -limit, limit)
    this.applyImpulse(-y, x, grip - this.tangentImpulse)
    this.tangentImpulse = grip
  }

  private relativeVelocity(x: number, y: number): number {
    const { a, b, ra, rb } = this
    const alongX = b.velocity.x - b.angularVelocity * rb.y - (a.velocity.x - a.angularVelocity * ra.y)
    const alongY = b.velocity.y + b.angularVelocity * rb.x - (a.velocity.y + a.angularVelocity * ra.x)
    return alongX * x + alongY * y
  }

  private effectiveMass(x: number, y: number): number {
    const inverse = (body: PhysicsBody, arm: Vec2) =>
      effectiveInvMass(body) + effectiveInvInertia(body) * (arm.x * y - arm.y * x) ** 2
    const sum = inverse(this.a, this.ra) + inverse(this.b, this.rb)
    return sum > 1e-12 ? 1 / sum : 0
  }

  private applyImpulse(x: number, y: number, size: number) {
    pushBody(this.a, this.ra, -x * size, -y * size)
    pushBody(this.b, this.rb, x * size, y * size)
  }
}

function pushBody(body: PhysicsBody, arm: Vec2, x: number, y: number) {
  const invMass = effectiveInvMass(body)
  body.velocity.x += x * invMass
  body.velocity.y += y * invMass
  body.angularVelocity += effectiveInvInertia(body) * (arm.x * y - arm.y * x)
  capVelocity(body)
}

/** For a substep of that duration. Wakes the bodies that are hit. */
export function findContacts(bodies: readonly PhysicsBody[], duration: number): ContactPoint[] {
  const found: { a: PhysicsBody; b: PhysicsBody; touch: Touch }[] = []
  forEachNearPair(bodies, (a, b, partsA, partsB) => {
    if (!canAffectEachOther(a, b)) return
    forEachNearPart(partsA, partsB, (partA, partB) => {
      for (const touch of polygonContact(partA, partB)) found.push({ a, b, touch })
    })
  })
  for (const { a, b } of found) wakePair(a, b)
  return found.map(({ a, b, touch }) => new ContactPoint(a, b, touch, duration))
}
