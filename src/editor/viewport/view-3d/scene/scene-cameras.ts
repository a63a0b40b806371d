/*
 * Sets up three.js cameras for a canvas and turns them back into plain view records that project
 * pixels. A frustum is filled in first, then place gives the camera its pose and refreshes its
 * matrices, which cameraViewOf reads afterwards. Views of the composition's frame take their size
 * from framingScale, so the drawn picture, the frame's rectangle and the flat view agree on where
 * a pixel lands.
 */
import { MathUtils, Matrix4, OrthographicCamera, PerspectiveCamera, Quaternion, Vector3 } from 'three'
import { translationMat4 } from '../../../../document/geometry/matrix-math.ts'
import type { CameraView } from '../../../../document/records/geometry-types.ts'
import type { Rect, Vec2 } from '../../../../document/records/value-types.ts'
import { eyeOf, halfTanV, type ViewNavigator } from '../view-navigator.ts'
import { type CameraPose, rootMatrix, SCENE_TO_CAMERA_FLIP, type Size, toMat4, UNITS_PER_PIXEL } from './scene-space.ts'

type SceneCamera = PerspectiveCamera | OrthographicCamera

/** How the composition lies on the canvas while the view looks through its camera. */
export interface CameraFraming {
  zoom: number
  /** Screen pixels. */
  pan: Vec2
}

/** Screen pixels per pixel of the composition. */
export function framingScale(canvas: Size, comp: Size, { zoom }: CameraFraming): number {
  // At zoom 1 the composition takes 86% of the tighter side. A canvas of 1000 x 500 and a
  // composition of 1000 x 1000 give 0.86 * min(1, 0.5) = 0.43.
  return 0.86 * Math.min(canvas.width / comp.width, canvas.height / comp.height) * zoom
}

export function framedRect(canvas: Size, comp: Size, framing: CameraFraming): Rect {
  const scale = framingScale(canvas, comp, framing)
  const [w, h] = [comp.width * scale, comp.height * scale]
  return { x: (canvas.width - w) / 2 + framing.pan.x, y: (canvas.height - h) / 2 + framing.pan.y, w, h }
}

/** The cameras that the scene is drawn through. Each call sets one up and answers it. */
export class SceneCameras {
  /**
   * The cameras are reused, so a later call overwrites the one answered before. Free and through
   * share the next two, while onto has its own and can be used beside either of them.
   */
  readonly #flat = new OrthographicCamera()
  readonly #perspective = new PerspectiveCamera()
  readonly #orthographic = new OrthographicCamera()

  /** At the target's depth both projections show the same. */
  free({ shown, isOrthographic }: ViewNavigator, canvas: Size): SceneCamera {
    // Distance times this tangent is half the height seen at the target, which is what makes the
    // two projections agree there.
    const halfTan = halfTanV(canvas.width / canvas.height)
    const { distance, quaternion } = shown
    // The orthographic near plane is negative, so things behind the eye are drawn as well.
    const reach = 1000 * distance + 5000
    const camera = isOrthographic
      ? this.#setOrthographic(canvas, distance * halfTan, -reach, reach)
      : this.#setPerspective(canvas, halfTan, distance)
    return place(camera, eyeOf(shown), quaternion, canvas, { x: 0, y: 0 })
  }

  through(pose: CameraPose, canvas: Size, comp: Size, framing: CameraFraming): SceneCamera {
    const { orthoScale, zoom, lensShift } = pose
    const scale = framingScale(canvas, comp, framing)
    // Half the canvas height in composition pixels. Divided by the pose's zoom, also in pixels, it
    // is the tangent of half the field of view.
    const halfHeight = canvas.height / 2 / scale
    const camera =
      orthoScale === undefined
        ? this.#setPerspective(canvas, halfHeight / zoom, pose.distance)
        : this.#setOrthographic(
            canvas,
            (halfHeight * orthoScale * UNITS_PER_PIXEL) / comp.width,
            0.01,
            (orthoScale + comp.width) * 20 + 2000,
          )
    // The lens shift is in composition pixels and has to be scaled before it joins the pan, which
    // is in screen pixels.
    const pan = { x: framing.pan.x + lensShift.x * scale, y: framing.pan.y + lensShift.y * scale }
    return place(camera, pose.position, pose.quaternion, canvas, pan)
  }

  /** Has the composition's plane fill its frame, wherever its camera stands. */
  onto(canvas: Size, comp: Size, framing: CameraFraming): OrthographicCamera {
    // Half the canvas height in scene units. With the eye at z = 1 and a depth range of 0 to 2,
    // the plane z = 0 lies midway.
    const top = (canvas.height / 2 / framingScale(canvas, comp, framing)) * UNITS_PER_PIXEL
    const right = (top * canvas.width) / canvas.height
    Object.assign(this.#flat, { left: -right, right, top, bottom: -top, near: 0, far: 2 })
    place(this.#flat, new Vector3(0, 0, 1), new Quaternion(), canvas, framing.pan)
    return this.#flat
  }

  #setPerspective({ width, height }: Size, halfTan: number, distance: number) {
    return Object.assign(this.#perspective, {
      fov: MathUtils.radToDeg(2 * Math.atan(halfTan)),
      aspect: width / height,
      near: Math.max(0.001, 0.002 * distance),
      far: 2000 * distance + 2000,
    })
  }

  #setOrthographic({ width, height }: Size, top: number, near: number, far: number) {
    const right = (top * width) / height
    return Object.assign(this.#orthographic, { left: -right, right, top, bottom: -top, near, far })
  }
}

function place(camera: SceneCamera, eye: Vector3, quaternion: Quaternion, { width, height }: Size, pan: Vec2) {
  camera.position.copy(eye)
  camera.quaternion.copy(quaternion)
  // A negative offset moves the picture along with the pan. This call also recomputes the
  // projection matrix, so the frustum must be assigned before it.
  camera.setViewOffset(width, height, -pan.x, -pan.y, width, height)
  camera.updateMatrixWorld()
  return camera
}

/** The same view from pixels of the composition to those of the canvas, for overlays and the pointer. */
export function cameraViewOf(camera: SceneCamera, { width, height }: Size, comp: Size): CameraView {
  const toPixels = 1 / UNITS_PER_PIXEL
  // Read from the last factor to the first: composition pixels to scene, to camera, to flipped
  // axes, and back to pixels.
  const view = new Matrix4()
    .makeScale(toPixels, toPixels, toPixels)
    .multiply(SCENE_TO_CAMERA_FLIP)
    .multiply(camera.matrixWorldInverse)
    .multiply(rootMatrix(comp))
  const center = { centerX: width / 2 - (camera.view?.offsetX ?? 0), centerY: height / 2 - (camera.view?.offsetY ?? 0) }
  if (camera instanceof PerspectiveCamera) {
    // The focal length in screen pixels: a field of view of 90 degrees on a canvas 1000 high gives
    // 500.
    const zoom = height / 2 / Math.tan(MathUtils.degToRad(camera.fov / 2))
    return { view: toMat4(view), zoom, near: camera.near * toPixels, ...center }
  }
  // From so far away that no perspective is left.
  const distance = 4 * Math.max(Math.abs(camera.near), camera.far) * toPixels + 100_000
  // Moves everything out to that distance. The zoom below grows with it, so the scale at that
  // depth stays canvas height over visible height.
  view.premultiply(new Matrix4().makeTranslation(0, 0, distance))
  return {
    view: toMat4(view),
    zoom: (distance * height * UNITS_PER_PIXEL) / (camera.top - camera.bottom),
    near: 1,
    ...center,
  }
}

/** The same camera before the composition's plane, which then fills its frame. */
export function flatViewOf(cam: CameraView, canvas: Size, comp: Size, framing: CameraFraming): CameraView {
  // Zoom over distance is the scale on screen: a zoom of 860 and a scale of 0.86 put the plane
  // 1000 away.
  const distance = cam.zoom / framingScale(canvas, comp, framing)
  const center = { centerX: canvas.width / 2 + framing.pan.x, centerY: canvas.height / 2 + framing.pan.y }
  return { ...cam, ...center, view: translationMat4(-comp.width / 2, -comp.height / 2, distance) }
}
