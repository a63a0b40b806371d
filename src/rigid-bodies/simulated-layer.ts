import { nearestEquivalentAngle } from '../document/geometry/orientation.ts'
import type { Composition, Project } from '../document/records/document-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { RigidBodySettings } from '../document/records/rigid-body-types.ts'
import type { Vec2 } from '../document/records/value-types.ts'
import { colliderShapeAt, hasStaticCollider } from './colliders/collider-cache.ts'
import type { ColliderShape } from './colliders/collider-shape.ts'
import {
  bodyCentreFromPose,
  type BodyPose,
  layerCompPose,
  poseFromBodyCentre,
  RADIANS_PER_DEGREE,
} from './layer-pose.ts'
import { readRigidBody } from './rigid-body-settings.ts'
import { makeBody, type PhysicsBody, setVelocity } from './solver/physics-body.ts'
import type { RigidBodySolver } from './solver/rigid-body-solver.ts'

export interface SimulationScene {
  comp: Composition
  project: Project
  world: RigidBodySolver
  /** Simulated seconds in one frame; 0 while the physics is frozen. */
  physicsDtPerFrame: number
}

/** The frames of the work area in which a layer exists, both included. */
export interface FrameSpan {
  inFrame: number
  outFrame: number
}

/** Keeps a body of the solver in step with its layer: inert before its span, live within it, then inert for good. */
export class SimulatedLayer {
  readonly layer: Layer
  readonly settings: RigidBodySettings
  readonly body: PhysicsBody
  /** The first frame at which it was awake; null while it still waits to be hit. */
  wakeFrame: number | null
  private readonly scene: SimulationScene
  readonly span: FrameSpan
  private readonly cachedShape: ColliderShape | null
  private shape: ColliderShape | null = null
  private lastPose: BodyPose

  /** `shape` is the collider at the first frame of the span. */
  constructor(scene: SimulationScene, layer: Layer, span: FrameSpan, shape: ColliderShape) {
    this.scene = scene
    this.layer = layer
    this.span = span
    this.settings = readRigidBody(layer)
    this.cachedShape = hasStaticCollider(layer) ? shape : null
    const pose = (this.lastPose = layerCompPose(scene.comp, layer, span.inFrame / scene.comp.fps))
    this.body = makeBody({
      ...this.settings,
      id: layer.id,
      kind: this.settings.type === 'active' ? 'active' : 'passive',
      parts: shape.parts,
      area: shape.area,
      position: bodyCentreFromPose(pose.position, pose.rotation, shape.com),
      angle: pose.rotation,
      dormant: this.settings.activateOnCollision,
    })
    this.body.inert = true
    this.wakeFrame = this.body.dormant ? null : -Infinity
  }

  /** Null outside its span. */
  shapeAt(frame: number): ColliderShape | null {
    if (frame < this.span.inFrame || frame > this.span.outFrame) return null
    const { comp, project } = this.scene
    return this.cachedShape ?? colliderShapeAt(comp, project, this.layer, frame / comp.fps)
  }

  animatedPoseAt(frame: number): BodyPose {
    return layerCompPose(this.scene.comp, this.layer, frame / this.scene.comp.fps)
  }

  animatedCenterAt(frame: number): Vec2 | null {
    const { position, rotation } = this.animatedPoseAt(frame)
    const shape = this.shapeAt(frame)
    return shape && bodyCentreFromPose(position, rotation, shape.com)
  }

  /** Where the solver has put the layer; null unless it is active and takes part just now. */
  solvedPose(): BodyPose | null {
    if (this.body.kind !== 'active' || !this.shape) return null
    const rotation = this.body.angle / RADIANS_PER_DEGREE
    return { position: poseFromBodyCentre(this.body.position, rotation, this.shape.com), rotation }
  }

  /** Before the solver steps to the frame. To be called for every frame, in order. */
  prepareFrame(frame: number) {
    const { body, scene } = this
    const shape = (this.shape = this.shapeAt(frame))
    if (!shape) {
      body.inert = true
      // Else the way that it makes meanwhile would count as the speed of one frame.
      if (frame > this.span.inFrame && frame < this.span.outFrame) this.lastPose = this.animatedPoseAt(frame)
      return
    }
    // A new list, whether or not the shape had to be built: the motion must not depend on what is remembered.
    scene.world.applyShape(body, this.cachedShape ? shape.parts : [...shape.parts], shape.area, this.settings.weight)
    if (frame === this.span.inFrame) this.enter(frame)
    else if (body.kind === 'passive') this.follow(this.animatedPoseAt(frame), shape.com)
  }

  /** An active body is thrown in with the speed of its animation. */
  private enter(frame: number) {
    if (this.body.kind === 'active' && !this.body.dormant) {
      const [from, to] = [this.animatedPoseAt(frame - 1), this.lastPose]
      this.setMotion(from.position, to.position, nearestEquivalentAngle(to.rotation - from.rotation, 0))
    }
    this.scene.world.queueSpawn(this.body)
  }

  private follow(pose: BodyPose, com: Vec2) {
    const { body, lastPose } = this
    const center = bodyCentreFromPose(pose.position, pose.rotation, com)
    const turn = pose.rotation - lastPose.rotation
    // The rotation of a parent comes from its matrix, and jumps by a whole turn at 180°.
    const steadyTurn = this.layer.parentId ? nearestEquivalentAngle(turn, 0) : turn
    this.setMotion(bodyCentreFromPose(lastPose.position, lastPose.rotation, com), center, steadyTurn)
    Object.assign(body.position, center)
    body.angle = pose.rotation * RADIANS_PER_DEGREE
    this.lastPose = pose
  }

  /** From the way that it makes in one frame. */
  private setMotion(from: Vec2, to: Vec2, turn: number) {
    const { physicsDtPerFrame } = this.scene
    const rate = physicsDtPerFrame > 0 ? 1 / physicsDtPerFrame : 0
    setVelocity(this.body, (to.x - from.x) * rate, (to.y - from.y) * rate, turn * RADIANS_PER_DEGREE * rate)
  }
}
