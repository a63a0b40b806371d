import { MathUtils, Quaternion, Vector3 } from 'three'

export type ViewFace = 'front' | 'back' | 'right' | 'left' | 'top' | 'bottom'
export type OrbitAxis = 'yaw' | 'pitch' | 'roll'

export const VIEW_LABEL_NAMES: Readonly<Record<ViewFace | 'user', string>> = {
  front: 'Front',
  back: 'Back',
  right: 'Right',
  left: 'Left',
  top: 'Top',
  bottom: 'Bottom',
  user: 'User',
}

/** In the scene. Its members are replaced, never changed. */
export interface ViewPose {
  readonly target: Vector3
  readonly quaternion: Quaternion
  readonly distance: number
}

/** Radians per pixel of the pointer's way. */
const ORBIT_SPEED = 0.0061625
const LOOK_SPEED = 0.0035

const [X, Y, Z] = [new Vector3(1, 0, 0), new Vector3(0, 1, 0), new Vector3(0, 0, 1)]
const turn = (axis: Vector3, radians: number) => new Quaternion().setFromAxisAngle(axis, radians)
const limited = (distance: number) => MathUtils.clamp(distance, 0.01, 100_000)

const NAMED_VIEWS: Readonly<Record<ViewFace, { quaternion: Quaternion; opposite: ViewFace }>> = {
  front: { quaternion: new Quaternion(), opposite: 'back' },
  back: { quaternion: turn(Y, Math.PI), opposite: 'front' },
  right: { quaternion: turn(Y, Math.PI / 2), opposite: 'left' },
  left: { quaternion: turn(Y, -Math.PI / 2), opposite: 'right' },
  top: { quaternion: turn(X, -Math.PI / 2), opposite: 'bottom' },
  bottom: { quaternion: turn(X, Math.PI / 2), opposite: 'top' },
}

/** The tangent of half the vertical field of view. The longer side of the view always sees as much. */
export const halfTanV = (aspect: number) => 0.36 / Math.max(aspect, 1)

/** A camera's own direction in the scene: it looks down -z. */
export const ownDirection = (quaternion: Quaternion, x: number, y: number, z: number) =>
  new Vector3(x, y, z).applyQuaternion(quaternion)

export const eyeOf = ({ target, quaternion, distance }: ViewPose) =>
  ownDirection(quaternion, 0, 0, distance).add(target)

function poseFromEye(eye: Vector3, quaternion: Quaternion, distance: number): ViewPose {
  return { target: ownDirection(quaternion, 0, 0, -distance).add(eye), quaternion, distance }
}

/** Swings round the pivot, and then looks at a point as deep as it; without one, round the target. */
function orbited(pose: ViewPose, quaternion: Quaternion, pivot: Vector3 | null): ViewPose {
  quaternion.normalize()
  if (!pivot) return { ...pose, quaternion }
  const swing = quaternion.clone().multiply(pose.quaternion.clone().invert())
  const eye = eyeOf(pose).sub(pivot).applyQuaternion(swing).add(pivot)
  const depth = pivot
    .clone()
    .sub(eye)
    .dot(ownDirection(quaternion, 0, 0, -1))
  return poseFromEye(eye, quaternion, depth > 0.01 ? limited(depth) : pose.distance)
}

/** What fits a sphere into the narrower side of the view. */
export function framingOf(center: Vector3, radius: number, aspect: number): Pick<ViewPose, 'target' | 'distance'> {
  const halfAngle = Math.atan(halfTanV(aspect) * Math.min(1, aspect))
  return { target: center, distance: limited((Math.max(radius, 0.05) / Math.sin(halfAngle)) * 1.08) }
}

/** The free camera of the 3D view. Steps are animated, and each starts where the one before will end. */
export class ViewNavigator {
  isOrthographic = false
  label: ViewFace | 'user' = 'user'
  /** Orthographic only because of a named view, and no longer once that is left. */
  #isAutoOrthographic = false
  #pose: ViewPose = { target: new Vector3(), quaternion: turn(Y, -0.55).multiply(turn(X, -0.32)), distance: 40 }
  #transition: { from: ViewPose; startMs: number; durationMs: number } | null = null
  #shown = this.#pose

  /** Where the view is or is going. */
  get pose(): ViewPose {
    return this.#pose
  }

  /** Where the view is at this moment. */
  get shown(): ViewPose {
    return this.#shown
  }

  /** At once. */
  restore(pose: ViewPose): void {
    this.#pose = this.#shown = pose
    this.#transition = null
  }

  /** Moves the view on to this time, and answers whether it's still under way. */
  tick(nowMs: number): boolean {
    if (!this.#transition) return false
    const { from, startMs, durationMs } = this.#transition
    const to = this.#pose
    const share = Math.max(0, (nowMs - startMs) / durationMs)
    if (share >= 1) {
      this.restore(to)
      return false
    }
    const eased = share < 0.5 ? 2 * share ** 2 : 1 - (2 - 2 * share) ** 2 / 2
    this.#shown = {
      target: from.target.clone().lerp(to.target, eased),
      quaternion: from.quaternion.clone().slerp(to.quaternion, eased),
      distance: from.distance * (to.distance / from.distance) ** eased,
    }
    return true
  }

  orbit(dx: number, dy: number, pivot: Vector3 | null): void {
    const turned = turn(Y, -dx * ORBIT_SPEED)
      .multiply(this.#pose.quaternion)
      .multiply(turn(X, -dy * ORBIT_SPEED))
    this.restore(orbited(this.#pose, turned, pivot))
    this.#markUser()
  }

  orbitStep(axis: OrbitAxis, radians: number, pivot: Vector3 | null): void {
    const turned = this.#pose.quaternion.clone()
    if (axis === 'yaw') turned.premultiply(turn(Y, radians))
    else turned.multiply(turn(axis === 'pitch' ? X : Z, radians))
    this.#animateTo(orbited(this.#pose, turned, pivot), 140)
    this.#markUser()
  }

  flip(): void {
    this.label = this.label === 'user' ? 'user' : NAMED_VIEWS[this.label].opposite
    this.#animateTo({ quaternion: this.#pose.quaternion.clone().multiply(turn(Y, Math.PI)) }, 220)
  }

  /** What is as deep as the target follows the pointer. */
  pan(dx: number, dy: number, viewHeight: number, aspect: number): void {
    const { target, quaternion, distance } = this.#pose
    const perPixel = (2 * distance * halfTanV(aspect)) / Math.max(1, viewHeight)
    this.restore({ ...this.#pose, target: ownDirection(quaternion, -dx * perPixel, dy * perPixel, 0).add(target) })
  }

  dolly(factor: number): void {
    this.restore({ ...this.#pose, distance: limited(this.#pose.distance * factor) })
  }

  dollyStep(factor: number): void {
    this.#animateTo({ distance: limited(this.#pose.distance * factor) }, 120)
  }

  snap(face: ViewFace): void {
    this.label = face
    if (!this.isOrthographic) this.isOrthographic = this.#isAutoOrthographic = true
    this.#animateTo({ quaternion: NAMED_VIEWS[face].quaternion }, 220)
  }

  toggleOrtho(): void {
    this.isOrthographic = !this.isOrthographic
    this.#isAutoOrthographic = false
  }

  frame(center: Vector3, radius: number, aspect: number): void {
    this.#animateTo(framingOf(center, radius, aspect), 240)
  }

  setFromCamera(eye: Vector3, quaternion: Quaternion, distance: number): void {
    this.restore(poseFromEye(eye, quaternion.clone().normalize(), limited(distance)))
    this.label = 'user'
    this.isOrthographic = this.#isAutoOrthographic = false
  }

  /** Turns the head, but never over the vertical. */
  look(dx: number, dy: number): void {
    const pose = this.#pose
    const yawed = turn(Y, -dx * LOOK_SPEED).multiply(pose.quaternion)
    const pitched = yawed.clone().multiply(turn(X, -dy * LOOK_SPEED))
    const steepness = (quaternion: Quaternion) => Math.abs(ownDirection(quaternion, 0, 0, -1).y)
    const isUpright = ownDirection(pitched, 0, 1, 0).y > 0
    // A walk that began looking straight down can still look up.
    const isAllowed = steepness(pitched) < 0.995 || (isUpright && steepness(pitched) < steepness(yawed))
    this.restore(poseFromEye(eyeOf(pose), (isAllowed ? pitched : yawed).normalize(), pose.distance))
    this.label = 'user'
  }

  /** Forward and sideways stay level. */
  walk(forward: number, right: number, up: number): void {
    const { target, quaternion } = this.#pose
    let ahead = ownDirection(quaternion, 0, 0, -1).setY(0)
    if (ahead.lengthSq() < 1e-8) ahead = ownDirection(quaternion, 0, 1, 0).setY(0)
    const side = ahead.normalize().clone().cross(Y)
    const moved = target.clone().addScaledVector(ahead, forward).addScaledVector(side, right).addScaledVector(Y, up)
    this.restore({ ...this.#pose, target: moved })
  }

  #markUser() {
    this.label = 'user'
    if (this.#isAutoOrthographic) this.isOrthographic = this.#isAutoOrthographic = false
  }

  #animateTo(change: Partial<ViewPose>, durationMs: number) {
    this.#pose = { ...this.#pose, ...change }
    this.#transition = { from: this.#shown, startMs: performance.now(), durationMs }
  }
}
