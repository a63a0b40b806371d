import type { Steps } from '../../base/cooperative-tasks.ts'
import { APP_NAME, APP_VERSION } from '../../bridge/app-config.ts'
import { frameCountOf } from '../../document/evaluation/frame-index.ts'
import { cameraViewMatrix } from '../../document/geometry/camera-projection.ts'
import { invertMat4, multiplyMat4, translationMat4 } from '../../document/geometry/matrix-math.ts'
import { withZ } from '../../document/geometry/vectors.ts'
import {
  cameraLensCenterAt,
  cameraOrthoScaleAt,
  cameraZoomAt,
  isOrthographicCamera,
} from '../../document/layers/camera-settings.ts'
import { cameraDepthOfField, cameraFocusLayer } from '../../document/layers/depth-of-field.ts'
import { cameraLayerView, layerWorldMatrix } from '../../document/layers/layer-matrices.ts'
import { readTransform } from '../../document/layers/transform-values.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { Mat4 } from '../../document/records/geometry-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { isCameraLayer } from '../../document/records/three-d-switch.ts'
import { CAMERA_BAKE_FORMAT, CAMERA_BAKE_VERSION, roundTo } from './camera-file.ts'

const CAMERA_SENSOR_WIDTH_MM = 36
const COORDINATE_SYSTEM = {
  units: 'px',
  x: 'right',
  y: 'down',
  z: 'into-screen',
  cameraForward: '+z',
  cameraUp: '-y',
  matrixLayout: 'column-major',
}

const round = (value: number) => roundTo(value, 6)

export const hasCameraData = ({ layers }: Composition): boolean =>
  layers.some((layer) => layer.isNull || isCameraLayer(layer))

/** The contents of a camera data file. */
export function* bakeCameraData(comp: Composition): Steps<object> {
  const { name, width, height, fps, duration, layers } = comp
  const camera = layers.find(isCameraLayer)
  const nulls = []
  for (const layer of layers) if (layer.isNull) nulls.push(yield* bakeNull(comp, layer))
  return {
    format: CAMERA_BAKE_FORMAT,
    version: CAMERA_BAKE_VERSION,
    generator: `${APP_NAME} ${APP_VERSION}`,
    coordinateSystem: COORDINATE_SYSTEM,
    composition: { name, width, height, fps, duration, frameCount: frameCountOf(comp) },
    camera: camera ? yield* bakeCamera(comp, camera) : null,
    nulls,
  }
}

function* bakeFrames(comp: Composition, sampleAt: (time: number) => { matrix: Mat4 }): Steps<object[]> {
  const frames = []
  for (let frame = 0; frame < frameCountOf(comp); frame++) {
    const time = frame / comp.fps
    const { matrix, ...values } = sampleAt(time)
    frames.push({ frame, time: round(time), matrix: matrix.map(round), ...values })
    yield
  }
  return frames
}

function* bakeNull(comp: Composition, layer: Layer): Steps<object> {
  const frames = yield* bakeFrames(comp, (time) => {
    const { x, y, z } = withZ(readTransform(comp, layer, layer.transform.anchor, 'anchor', time, true), 0)
    return { matrix: multiplyMat4(layerWorldMatrix(comp, layer, time, null, true), translationMat4(x, y, z)) }
  })
  return { id: layer.id, name: layer.name, inPoint: round(layer.inPoint), outPoint: round(layer.outPoint), frames }
}

function* bakeCamera(comp: Composition, camera: Layer): Steps<object> {
  const focus = cameraFocusLayer(comp, camera)
  return {
    name: camera.name,
    sensorWidthMm: CAMERA_SENSOR_WIDTH_MM,
    sensorFit: 'horizontal',
    depthOfField: camera.props.type === 'camera' && camera.props.camera.depthOfField,
    focusObjectId: focus?.isNull ? focus.id : null,
    projection: isOrthographicCamera(camera) ? 'orthographic' : 'perspective',
    frames: yield* bakeFrames(comp, (time) => cameraSample(comp, camera, time)),
  }
}

function cameraSample(comp: Composition, camera: Layer, time: number) {
  const view = cameraViewMatrix(cameraLayerView(comp, camera, time))
  const zoom = cameraZoomAt(comp, camera, time)
  const lens = cameraDepthOfField(comp, camera, time)
  const { x, y } = cameraLensCenterAt(comp, camera, time)
  const isShifted = camera.props.type === 'camera' && camera.props.camera.lensShift
  const angleOver = (side: number) => round((Math.atan(side / 2 / zoom) * 360) / Math.PI)
  return {
    matrix: invertMat4(view) ?? view,
    zoom: round(zoom),
    ...(isShifted && { lensShiftX: round(x - comp.width / 2), lensShiftY: round(y - comp.height / 2) }),
    orthoScale: round(cameraOrthoScaleAt(comp, camera, time)),
    fovHorizontal: angleOver(comp.width),
    fovVertical: angleOver(comp.height),
    focalLengthMm: round((CAMERA_SENSOR_WIDTH_MM * zoom) / comp.width),
    focusDistance: round(lens?.focusDistance ?? zoom),
    fStop: round(lens?.fStop ?? 2.8),
    blades: lens?.blades ?? 0,
    apertureRotation: round(lens?.rotation ?? 0),
    apertureRatio: round(lens?.ratio ?? 1),
  }
}
