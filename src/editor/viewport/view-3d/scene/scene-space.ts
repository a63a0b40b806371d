import { Matrix4, Quaternion, Vector3 } from 'three'
import { cameraViewMatrix, defaultCameraZoom } from '../../../../document/geometry/camera-projection.ts'
import { invertMat4 } from '../../../../document/geometry/matrix-math.ts'
import type { CameraView, Mat4 } from '../../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'

// The scene has the composition's centre at its origin, y up and z towards the viewer.

export const UNITS_PER_PIXEL = 0.01

/** Cameras of the scene look down -z with y up, those of the document down +z with y down. */
export const SCENE_TO_CAMERA_FLIP: Readonly<Matrix4> = new Matrix4().makeScale(1, -1, -1)

export interface Size {
  width: number
  height: number
}

export const toMatrix4 = (matrix: Mat4) => new Matrix4().fromArray(matrix)
export const toMat4 = (matrix: Matrix4): Mat4 => matrix.toArray()

/** From the composition's pixels into the scene. */
export function rootMatrix({ width, height }: Size): Matrix4 {
  return new Matrix4()
    .makeScale(UNITS_PER_PIXEL, -UNITS_PER_PIXEL, -UNITS_PER_PIXEL)
    .multiply(new Matrix4().makeTranslation(-width / 2, -height / 2, 0))
}

/** A camera of the document, in the scene. */
export interface CameraPose {
  position: Vector3
  quaternion: Quaternion
  /** Focal length in pixels. */
  zoom: number
  /** From the middle of the picture to the point that the lens looks straight at, in the composition's pixels. */
  lensShift: Vec2
  /** How many pixels wide an orthographic camera sees. */
  orthoScale: number | undefined
  /** Scene units to the point that it's taken to look at. */
  distance: number
}

export function cameraPoseInScene(comp: Size, view: CameraView): CameraPose | null {
  const toComp = invertMat4(cameraViewMatrix(view))
  if (!toComp) return null
  const [position, quaternion] = [new Vector3(), new Quaternion()]
  rootMatrix(comp)
    .multiply(toMatrix4(toComp))
    .multiply(SCENE_TO_CAMERA_FLIP)
    .decompose(position, quaternion, new Vector3())
  // The focal length of an orthographic camera is all but endless.
  const distance = UNITS_PER_PIXEL * (view.orthographic ? defaultCameraZoom(comp.width) : view.zoom)
  const lensShift = { x: view.centerX - comp.width / 2, y: view.centerY - comp.height / 2 }
  return { position, quaternion, zoom: view.zoom, lensShift, orthoScale: view.orthographic?.scale, distance }
}
