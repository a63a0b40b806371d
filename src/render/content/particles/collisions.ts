import { BOX, endBoxesOf, SEGMENTS_PER_GROUP, type SweptCollider } from './swept-colliders.ts'

/** A particle on its way through one step. Collisions change it in place. */
export interface ParticleStep {
  startX: number
  startY: number
  x: number
  y: number
  vx: number
  vy: number
}

export interface Surface {
  /** How much of the speed towards an obstacle comes back, 0 to 1. */
  bounce: number
  /** How much of the speed along it is left, 0 to 1. */
  grip: number
}

/** Between a particle that was stopped and what stopped it, in pixels. */
const GAP = 0.05
const EPSILON = 1e-8
const MAX_HITS = 4

interface Hit {
  /** How far along the particle's remaining way, 0 to 1; above 1 while nothing is hit. */
  time: number
  normalX: number
  normalY: number
  /** Of the obstacle where it's hit. */
  vx: number
  vy: number
}

const hit: Hit = { time: 2, normalX: 0, normalY: 0, vx: 0, vy: 0 }

/** Moves a particle from its start towards its position, off whatever comes in its way. */
export function collideParticle(
  colliders: readonly SweptCollider[],
  step: ParticleStep,
  surface: Surface,
  dt: number,
): void {
  let used = 0
  for (let count = 0; count < MAX_HITS && used < 1 - EPSILON; count++) {
    findFirstHit(colliders, step, used, dt)
    if (hit.time > 1) break
    const { startX, startY, x, y } = step
    collisionResponse(step, hit.normalX, hit.normalY, hit, surface)
    step.startX = startX + (x - startX) * hit.time + GAP * hit.normalX
    step.startY = startY + (y - startY) * hit.time + GAP * hit.normalY
    used += (1 - used) * hit.time
    step.x = step.startX + step.vx * dt * (1 - used)
    step.y = step.startY + step.vy * dt * (1 - used)
  }
  for (const swept of colliders) pushOut(swept, step, surface, dt)
}

/** What is left of a velocity after a collision with something that moves itself. The normal faces the particle. */
function collisionResponse(
  velocity: { vx: number; vy: number },
  normalX: number,
  normalY: number,
  obstacle: { vx: number; vy: number },
  { bounce, grip }: Surface,
): void {
  const x = velocity.vx - obstacle.vx
  const y = velocity.vy - obstacle.vy
  const towards = x * normalX + y * normalY
  if (towards >= 0) return
  velocity.vx = obstacle.vx + (x - towards * normalX) * grip - towards * bounce * normalX
  velocity.vy = obstacle.vy + (y - towards * normalY) * grip - towards * bounce * normalY
}

function findFirstHit(colliders: readonly SweptCollider[], step: ParticleStep, used: number, dt: number) {
  hit.time = 2
  const minX = Math.min(step.startX, step.x)
  const minY = Math.min(step.startY, step.y)
  const maxX = Math.max(step.startX, step.x)
  const maxY = Math.max(step.startY, step.y)
  for (const swept of colliders) {
    if (minX > swept.maxX || maxX < swept.minX || minY > swept.maxY || maxY < swept.minY) continue
    const boxes = swept.sweptBoxes
    for (let box = 0; box < boxes.length; box += BOX) {
      if (minX > boxes[box + 2]! || maxX < boxes[box]! || minY > boxes[box + 3]! || maxY < boxes[box + 1]!) continue
      const first = (box / BOX) * SEGMENTS_PER_GROUP
      const end = Math.min(swept.segments, first + SEGMENTS_PER_GROUP)
      for (let i = first; i < end; i++) hitSegment(swept, i, step, used, dt)
    }
  }
}

/** Notes when the particle meets a moving segment, if that is earlier than what is known. */
function hitSegment(swept: SweptCollider, index: number, step: ParticleStep, used: number, dt: number) {
  const { before } = swept
  const { points, outlineOnly } = swept.collider
  const near = 2 * index
  const far = near + 2 < points.length ? near + 2 : 0
  const nearVx = points[near]! - before[near]!
  const nearVy = points[near + 1]! - before[near + 1]!
  const turnX = points[far]! - before[far]! - nearVx
  const turnY = points[far + 1]! - before[far + 1]! - nearVy
  const rest = 1 - used
  // The particle relative to the near end, and the edge from there to the far end, both as they change.
  const fromX = step.startX - before[near]! - nearVx * used
  const fromY = step.startY - before[near + 1]! - nearVy * used
  const wayX = step.x - step.startX - nearVx * rest
  const wayY = step.y - step.startY - nearVy * rest
  const edgeX = before[far]! - before[near]! + turnX * used
  const edgeY = before[far + 1]! - before[near + 1]! + turnY * used
  const turnRestX = turnX * rest
  const turnRestY = turnY * rest
  const a = wayX * turnRestY - wayY * turnRestX
  const b = wayX * edgeY - wayY * edgeX + fromX * turnRestY - fromY * turnRestX
  const c = fromX * edgeY - fromY * edgeX

  const meet = (time: number) => {
    if (!(time >= (outlineOnly ? EPSILON : -EPSILON) && time <= 1 + EPSILON && time < hit.time)) return
    const t = Math.min(1, Math.max(0, time))
    const x = edgeX + turnRestX * t
    const y = edgeY + turnRestY * t
    const squared = x * x + y * y
    if (squared < 1e-12) return
    const along = ((fromX + wayX * t) * x + (fromY + wayY * t) * y) / squared
    if (!(along >= -EPSILON && along <= 1 + EPSILON)) return
    const vx = (nearVx + turnX * along) / dt
    const vy = (nearVy + turnY * along) / dt
    const length = Math.sqrt(squared)
    const across = ((step.vy - vy) * x - (step.vx - vx) * y) / length
    // Along the edge, or so slowly that it doesn't matter.
    if (Math.abs(across) < EPSILON) return
    const side = across > 0 ? 1 : -1
    hit.time = t
    hit.normalX = (side * y) / length
    hit.normalY = (-side * x) / length
    hit.vx = vx
    hit.vy = vy
  }

  if (Math.abs(a) < 1e-12) {
    if (Math.abs(b) > 1e-12) meet(-c / b)
    return
  }
  const discriminant = b * b - 4 * a * c
  if (discriminant < 0) return
  const q = -0.5 * (b + (b < 0 ? -1 : 1) * Math.sqrt(discriminant))
  if (q === 0) return meet(-b / (2 * a))
  meet(q / a)
  meet(c / q)
}

const nearest = { squared: Infinity, x: 0, y: 0, segment: 0, along: 0 }
const pushed = { vx: 0, vy: 0 }

/** Puts a particle that got into a closed obstacle just outside of its nearest edge. */
function pushOut(swept: SweptCollider, step: ParticleStep, surface: Surface, dt: number) {
  const { collider, before, segments } = swept
  const { closed, outlineOnly, points } = collider
  const { x, y } = step
  if (!closed || outlineOnly) return
  if (!(x >= collider.minX && x <= collider.maxX && y >= collider.minY && y <= collider.maxY)) return
  if (!isInside(swept, x, y)) return
  nearest.squared = Infinity
  for (let i = 0; i < segments; i++) approachSegment(points, i, x, y)
  const distance = Math.sqrt(nearest.squared)
  const normalX = (nearest.x - x) / (distance || 1)
  const normalY = (nearest.y - y) / (distance || 1)
  const near = 2 * nearest.segment
  const far = near + 2 < points.length ? near + 2 : 0
  const motion = (axis: number) => {
    const nearMotion = points[near + axis]! - before[near + axis]!
    const farMotion = points[far + axis]! - before[far + axis]!
    return (nearMotion + (farMotion - nearMotion) * nearest.along) / dt
  }
  pushed.vx = motion(0)
  pushed.vy = motion(1)
  step.x = nearest.x + GAP * normalX
  step.y = nearest.y + GAP * normalY
  collisionResponse(step, normalX, normalY, pushed, surface)
}

function approachSegment(points: Float64Array, segment: number, px: number, py: number) {
  const near = 2 * segment
  const far = near + 2 < points.length ? near + 2 : 0
  const x = points[near]!
  const y = points[near + 1]!
  const dx = points[far]! - x
  const dy = points[far + 1]! - y
  const squaredLength = dx * dx + dy * dy
  const t = squaredLength > 0 ? Math.min(1, Math.max(0, ((px - x) * dx + (py - y) * dy) / squaredLength)) : 0
  const offX = x + dx * t - px
  const offY = y + dy * t - py
  const squared = offX * offX + offY * offY
  if (squared >= nearest.squared) return
  nearest.squared = squared
  nearest.x = x + dx * t
  nearest.y = y + dy * t
  nearest.segment = segment
  nearest.along = t
}

/** By the even-odd rule, where the obstacle is at the end of the step. */
function isInside(swept: SweptCollider, x: number, y: number): boolean {
  const { points } = swept.collider
  const boxes = endBoxesOf(swept)
  let inside = false
  for (let box = 0; box < boxes.length; box += BOX) {
    if (x > boxes[box + 2]! || y < boxes[box + 1]! || y > boxes[box + 3]!) continue
    const first = (box / BOX) * SEGMENTS_PER_GROUP
    const end = Math.min(swept.segments, first + SEGMENTS_PER_GROUP)
    for (let i = first; i < end; i++) {
      const near = 2 * i
      const far = near + 2 < points.length ? near + 2 : 0
      if (isCrossed(points[near]!, points[near + 1]!, points[far]!, points[far + 1]!, x, y)) inside = !inside
    }
  }
  return inside
}

/** Whether a line to the right of a point crosses an edge. */
export function isCrossed(x1: number, y1: number, x2: number, y2: number, x: number, y: number): boolean {
  return y1 > y !== y2 > y && x < x1 + ((x2 - x1) * (y - y1)) / (y2 - y1)
}

/** The edges of the composition that particles bounce off. */
export interface Walls {
  left: boolean
  right: boolean
  top: boolean
  bottom: boolean
  width: number
  height: number
}

/** Turns back a particle that has just left the composition, in which it was at the old place. */
export function bounceOffWalls(
  step: ParticleStep,
  oldX: number,
  oldY: number,
  walls: Walls,
  { bounce, grip }: Surface,
): void {
  const { width, height } = walls
  if (walls.left && step.x < 0 && oldX >= 0) {
    step.x = -step.x * bounce
    if (step.vx < 0) turnBackX(step, bounce, grip)
  }
  if (walls.right && step.x > width && oldX <= width) {
    step.x = width - (step.x - width) * bounce
    if (step.vx > 0) turnBackX(step, bounce, grip)
  }
  if (walls.top && step.y < 0 && oldY >= 0) {
    step.y = -step.y * bounce
    if (step.vy < 0) turnBackY(step, bounce, grip)
  }
  if (walls.bottom && step.y > height && oldY <= height) {
    step.y = height - (step.y - height) * bounce
    if (step.vy > 0) turnBackY(step, bounce, grip)
  }
}

function turnBackX(step: ParticleStep, bounce: number, grip: number) {
  step.vx *= -bounce
  step.vy *= grip
}

function turnBackY(step: ParticleStep, bounce: number, grip: number) {
  step.vy *= -bounce
  step.vx *= grip
}
