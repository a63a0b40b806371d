import {
  clipToNearPlane,
  projectLayerPoint,
  projectViewPointClamped,
} from '../../../document/geometry/camera-projection.ts'
import { multiplyMat4, transformPoint3 } from '../../../document/geometry/matrix-math.ts'
import { type LayerBox, surfaceBox } from '../../../document/layers/layer-bounds.ts'
import { readTransform } from '../../../document/layers/transform-values.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { CameraView } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isCameraLayer, isLayer3D } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull } from '../../../document/records/value-predicates.ts'
import type { Vec2, Vec3 } from '../../../document/records/value-types.ts'
import { layerSurfaceFrame, type SurfaceFrame } from './shown-layers.ts'

/** The document at one time, and the camera that takes its pixels to those of the canvas. */
export interface ViewedScene {
  project: Project
  comp: Composition
  time: number
  cam: CameraView
  /** The camera for what isn't in space, where the composition's own camera leaves it in place. */
  flatCam: CameraView
}

/** What takes a layer to the canvas. */
export function cameraFor({ cam, flatCam }: Pick<ViewedScene, 'cam' | 'flatCam'>, layer: Layer): CameraView {
  return isLayer3D(layer) ? cam : flatCam
}

/** Clockwise from the top left, on a box that spans -0.5 to 0.5. */
export const BOX_CORNERS: readonly Vec2[] = [
  { x: -0.5, y: -0.5 },
  { x: 0.5, y: -0.5 },
  { x: 0.5, y: 0.5 },
  { x: -0.5, y: 0.5 },
]

interface LayerOutline {
  /** On the canvas, cut off at the camera's near plane; empty behind it. */
  outline: Vec2[]
  /** Whether nothing was cut off. */
  isQuad: boolean
  anchor: Vec2 | null
}

function pointOnBox({ center, size }: SurfaceFrame, { x, y }: Vec2): Vec3 {
  return { x: center.x + x * size.x, y: center.y + y * size.y, z: 0 }
}

/** The boxes of layers as they are on the canvas, with the handles that they have room for. */
export function boxesOnCanvas(viewed: ViewedScene, layers: readonly Layer[]): LayerBox[] {
  const { project, comp, time } = viewed
  return layers.flatMap((layer) => {
    const frame = isCameraLayer(layer) ? null : layerSurfaceFrame(project, comp, layer, time)
    const anchor = readTransform(comp, layer, layer.transform.anchor, 'anchor', time, true)
    return frame ? [surfaceBox(layer, frame, cameraFor(viewed, layer), anchor)] : []
  })
}

/** Null for cameras, and for layers without a surface. */
export function layerOverlayOutline(viewed: ViewedScene, layer: Layer): LayerOutline | null {
  const { project, comp, time } = viewed
  const frame = isCameraLayer(layer) ? null : layerSurfaceFrame(project, comp, layer, time)
  if (!frame) return null
  const cam = cameraFor(viewed, layer)
  const toView = multiplyMat4(cam.view, frame.world)
  const corners = BOX_CORNERS.map((corner) => transformPoint3(toView, pointOnBox(frame, corner)))
  const [visible = []] = clipToNearPlane(corners, cam.near)
  const anchor = isConnectorOrHull(layer)
    ? frame.center
    : readTransform(comp, layer, layer.transform.anchor, 'anchor', time, true)
  return {
    outline: visible.map((point) => projectViewPointClamped(cam, point)),
    isQuad: corners.every(({ z }) => z >= cam.near),
    anchor: projectLayerPoint(frame.world, cam, anchor),
  }
}
