import { clamp } from '../../base/clamp.ts'
import { polygonArea } from '../../document/paths/polylines.ts'
import type { ConvexPart } from '../colliders/convex-parts.ts'
import { RADIANS_PER_DEGREE } from '../layer-pose.ts'

// The solver counts in composition pixels, seconds and radians.

export interface PhysicsBody {
  id: string
  /** Only active bodies are moved by the solver; passive ones are posed from outside. */
  kind: 'active' | 'passive' | 'wall'
  parts: readonly ConvexPart[]
  /** Of the centre of mass. Changed in place, like `velocity`. */
  readonly position: { x: number; y: number }
  angle: number
  readonly velocity: { x: number; y: number }
  angularVelocity: number
  invMass: number
  invInertia: number
  restitution: number
  friction: number
  canRotate: boolean
  /** Takes part in nothing. */
  inert: boolean
  /** Waits to be hit. A body that has woken never sleeps again. */
  dormant: boolean
}

/** In the units of the document: degrees and percent. */
interface BodyDescriptor extends Pick<PhysicsBody, 'id' | 'kind' | 'parts' | 'position' | 'angle'> {
  area: number
  bounciness?: number
  friction?: number
  weight?: number
  canRotate?: boolean
  dormant?: boolean
}

export const MAX_SPEED = 24000
const MAX_ANGULAR_SPEED = 80
/** Below 1, so that every bouncing ends. */
const MAX_RESTITUTION = 0.95
const AREA_OF_UNIT_MASS = 10000

export function makeBody(descriptor: BodyDescriptor): PhysicsBody {
  const { id, kind, parts, area, position, angle, bounciness = 0, friction = 0, weight = 50 } = descriptor
  const body: PhysicsBody = {
    id,
    kind,
    parts,
    position: { x: position.x, y: position.y },
    angle: angle * RADIANS_PER_DEGREE,
    velocity: { x: 0, y: 0 },
    angularVelocity: 0,
    invMass: 0,
    invInertia: 0,
    restitution: (MAX_RESTITUTION * clamp(bounciness, 0, 100)) / 100,
    friction: clamp(friction / 100, 0, 1),
    canRotate: descriptor.canRotate ?? true,
    inert: false,
    dormant: kind === 'active' && descriptor.dormant === true,
  }
  if (kind === 'active') setBodyMass(body, area, weight)
  return body
}

/** About the origin, at density 1. */
function secondMoment(part: ConvexPart): number {
  let sum = 0
  for (const [i, a] of part.entries()) {
    const b = part[(i + 1) % part.length]!
    sum += (a.x * b.y - a.y * b.x) * (a.x * a.x + a.x * b.x + b.x * b.x + a.y * a.y + a.y * b.y + b.y * b.y)
  }
  return sum / 12
}

/** Every 25 of weight make a body ten times heavier. */
export function setBodyMass(body: PhysicsBody, area: number, weight: number) {
  const mass = Math.max(1e-4, (area / AREA_OF_UNIT_MASS) * 10 ** ((clamp(weight, 0, 100) - 50) / 25))
  const covered = body.parts.reduce((sum, part) => sum + Math.abs(polygonArea(part)), 0)
  const moment = Math.abs(body.parts.reduce((sum, part) => sum + secondMoment(part), 0))
  const inertia = covered > 1e-9 ? (mass / covered) * moment : 0
  body.invMass = 1 / mass
  body.invInertia = body.canRotate && inertia > 1e-8 ? 1 / inertia : 0
}

export const effectiveInvMass = (body: PhysicsBody): number => (body.dormant ? 0 : body.invMass)
export const effectiveInvInertia = (body: PhysicsBody): number => (body.dormant ? 0 : body.invInertia)
export const isImmovable = (body: PhysicsBody): boolean => effectiveInvMass(body) === 0
export const isSolid = (body: PhysicsBody): boolean => !body.inert && body.parts.length > 0

function wakesOnContact(sleeper: PhysicsBody, other: PhysicsBody): boolean {
  return sleeper.dormant && !other.dormant && other.kind !== 'wall' && !other.inert
}

/** Whether touching would move or wake one of them. */
export function canAffectEachOther(a: PhysicsBody, b: PhysicsBody): boolean {
  return !isImmovable(a) || !isImmovable(b) || wakesOnContact(a, b) || wakesOnContact(b, a)
}

/** For two bodies that touch. Answers whether one of them woke. */
export function wakePair(a: PhysicsBody, b: PhysicsBody): boolean {
  const sleeper = wakesOnContact(a, b) ? a : wakesOnContact(b, a) ? b : null
  if (sleeper) sleeper.dormant = false
  return sleeper !== null
}

export function setVelocity(body: PhysicsBody, x: number, y: number, angular: number) {
  body.velocity.x = x
  body.velocity.y = y
  body.angularVelocity = angular
}

export function capVelocity(body: PhysicsBody) {
  const { velocity } = body
  const squared = velocity.x * velocity.x + velocity.y * velocity.y
  if (squared > MAX_SPEED * MAX_SPEED) {
    const factor = MAX_SPEED / Math.sqrt(squared)
    velocity.x *= factor
    velocity.y *= factor
  }
  body.angularVelocity = clamp(body.angularVelocity, -MAX_ANGULAR_SPEED, MAX_ANGULAR_SPEED)
}
