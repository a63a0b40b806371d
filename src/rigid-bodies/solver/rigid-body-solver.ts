import type { Vec2 } from '../../document/records/value-types.ts'
import type { ConvexPart } from '../colliders/convex-parts.ts'
import type { ResolvedForceField } from '../force-fields.ts'
import { carryOverLoads, type ContactPoint, findContacts, solveContacts } from './contacts.ts'
import { moveBody, topSpeed } from './move-body.ts'
import { freeStuckBodies, recoverOverlaps, spawnOverlapKicks } from './overlap-recovery.ts'
import { capVelocity, isImmovable, isSolid, type PhysicsBody, setBodyMass, setVelocity } from './physics-body.ts'
import { refinementFor } from './refinement.ts'

interface RigidBodySolverSettings {
  gravity: Vec2
  /** Per second. */
  damping: number
  /** A whole number from 1 to 10. */
  accuracy: number
  /** Of the kick for bodies that appear overlapping; 1 is standard. */
  overlapImpulse: number
}

const RECOVERY_STEPS = 4
/** Of the speed that a free body gains in a substep. */
const RESTING_SHARE = 0.4

export function substepsAt(accuracy: number): number {
  return Math.round(1 + (accuracy - 1) * 0.7)
}

/** A flat world of bodies made of convex parts, solved by sequential impulses. It knows nothing of layers. */
export class RigidBodySolver {
  fields: readonly Pick<ResolvedForceField, 'sample'>[] = []
  private readonly settings: RigidBodySolverSettings
  /** Their order is that of all pairs, on which the motion depends. */
  private readonly bodies: PhysicsBody[] = []
  private readonly pendingSpawns = new Set<PhysicsBody>()
  /** Of the last substep. */
  private contacts: readonly ContactPoint[] = []
  /** Steps that still correct overlaps by position. */
  private recoveryFrames = 0
  private immovablePoses = new Map<PhysicsBody, Vec2 & { angle: number }>()

  constructor(settings: RigidBodySolverSettings) {
    this.settings = settings
  }

  add(body: PhysicsBody) {
    this.bodies.push(body)
    this.queueSpawn(body)
  }

  /** For a body that has just appeared: the next step kicks it apart from what it overlaps. */
  queueSpawn(body: PhysicsBody) {
    this.openRecoveryEpisode()
    if (isSolid(body) && body.kind !== 'wall') this.pendingSpawns.add(body)
  }

  /** Another list of parts counts as another shape, which may have grown into its neighbours. */
  applyShape(body: PhysicsBody, parts: readonly ConvexPart[], area: number, weight: number) {
    body.inert = parts.length === 0
    if (parts === body.parts) return
    this.openRecoveryEpisode()
    body.parts = parts
    if (body.kind === 'active') setBodyMass(body, area, weight)
  }

  /** Advances by `dt` simulated seconds, which cover `docDt` seconds of the composition from `time` on. */
  step(dt: number, time = 0, docDt = dt) {
    const { accuracy, overlapImpulse } = this.settings
    const bodies = this.bodies.filter(isSolid)
    if (this.pendingSpawns.size > 0 && overlapImpulse > 0) spawnOverlapKicks(bodies, this.pendingSpawns, overlapImpulse)
    this.pendingSpawns.clear()
    const isGroundStill = !this.immovableGeometryMoved(bodies)
    if (!isGroundStill) this.openRecoveryEpisode()

    const substeps = substepsAt(accuracy)
    let hasRecovered = false
    for (let i = 0; i < substeps; i++) {
      const parts = refinementFor(bodies, dt / substeps)
      const duration = dt / substeps / parts
      for (let part = 0; part < parts; part++) {
        const sampled = time + ((i + part / parts) * docDt) / substeps
        if (this.substep(bodies, duration, sampled, isGroundStill)) hasRecovered = true
      }
    }
    this.recoveryFrames = hasRecovered ? this.recoveryFrames - 1 : 0
  }

  /** Answers whether overlapping bodies were moved apart. */
  private substep(bodies: readonly PhysicsBody[], duration: number, time: number, isGroundStill: boolean): boolean {
    const iterations = 3 + this.settings.accuracy
    for (const body of bodies) this.accelerate(body, duration, time)
    const hasRecovered = this.recoveryFrames > 0 && recoverOverlaps(bodies)
    if (this.recoveryFrames === 0) freeStuckBodies(bodies)
    const contacts = findContacts(bodies, duration)
    carryOverLoads(contacts, this.contacts)
    this.contacts = contacts
    solveContacts(contacts, iterations)
    const resting = isGroundStill ? this.restingBodies(duration) : new Set()
    const obstacles = bodies.filter(isImmovable)
    for (const body of bodies) if (!isImmovable(body) && !resting.has(body)) moveBody(body, duration, obstacles)
    return hasRecovered
  }

  /**
   * Those that lean on others and hardly move. What the iterations leave over would make them tremble in a pile; they
   * keep their speed, so that a body without a hold is soon too fast to count as resting.
   */
  private restingBodies(duration: number): Set<PhysicsBody> {
    const { gravity } = this.settings
    const limit = RESTING_SHARE * Math.hypot(gravity.x, gravity.y) * duration
    const leaning = new Set(this.contacts.flatMap(({ a, b, isResting }) => (isResting ? [a, b] : [])))
    return new Set([...leaning].filter((body) => topSpeed(body) < limit))
  }

  private openRecoveryEpisode() {
    this.recoveryFrames = RECOVERY_STEPS
  }

  private immovableGeometryMoved(bodies: readonly PhysicsBody[]): boolean {
    const before = this.immovablePoses
    const immovable = bodies.filter(isImmovable)
    this.immovablePoses = new Map(immovable.map((body) => [body, { ...body.position, angle: body.angle }]))
    return immovable.some((body) => {
      const pose = before.get(body)
      return pose && (pose.x !== body.position.x || pose.y !== body.position.y || pose.angle !== body.angle)
    })
  }

  private accelerate(body: PhysicsBody, duration: number, time: number) {
    if (body.kind !== 'active') return
    if (body.dormant) return setVelocity(body, 0, 0, 0)
    const { velocity } = body
    let { damping } = this.settings
    velocity.x += this.settings.gravity.x * duration
    velocity.y += this.settings.gravity.y * duration
    for (const field of this.fields) {
      const sample = field.sample(body.position, time)
      velocity.x += sample.ax * duration
      velocity.y += sample.ay * duration
      if (body.canRotate) body.angularVelocity += sample.torque * duration
      damping += sample.damping
    }
    const kept = Math.exp(-damping * duration)
    setVelocity(body, velocity.x * kept, velocity.y * kept, body.angularVelocity * kept)
    capVelocity(body)
  }
}
