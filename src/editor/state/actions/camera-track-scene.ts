import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { shownFilmFrame } from '../../../document/evaluation/time-remap.ts'
import { subtractVectors, vectorLength } from '../../../document/geometry/vectors.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { anySolo } from '../../../document/records/solo-and-lock.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import type { CameraTrack } from '../../../document/records/tracking-types.ts'
import {
  type CameraSceneSample,
  type CameraTrackScene,
  computeCameraTrackScene,
  isCameraSolveUsable,
  type SceneSurface,
  surfaceInScene,
} from '../../../tracking/camera-scene.ts'
import { changeDocument } from '../document-commit.ts'
import { findLayer, getActiveComp } from '../document-lookups.ts'
import { uniqueName } from '../names.ts'
import { keyedProperty } from '../properties/sampled-property.ts'
import { getState } from '../store-state.ts'

/** `joins` tells that the surface was added to the scene that was there. */
export type CameraSceneResult = { ok: true; warning?: string; joins?: true } | { ok: false; error: string }

interface CameraTrackSceneActions {
  /** Adds a camera that moves like the one that filmed the footage, and a square on the chosen surface. */
  buildCameraTrackScene: (layerId: string) => CameraSceneResult
}

/** One for each frame of the composition on which the footage is seen. */
function sceneSamples(comp: Composition, layer: Layer, solve: CameraTrack): CameraSceneSample[] {
  const context = makeEvaluationContext(comp)
  const first = Math.ceil(Math.max(0, layer.inPoint) * comp.fps - 1e-6)
  const end = Math.ceil(Math.min(layer.outPoint, comp.duration) * comp.fps - 1e-6)
  return Array.from({ length: Math.max(0, end - first) }, (_, index) => {
    const time = (first + index) / comp.fps
    return {
      time,
      sourceFrame: shownFilmFrame(layer, solve, time, context),
      matrix: composeLayerMatrix2D(comp, layer, time, new Set([layer.id]), true),
    }
  })
}

function isSteady(values: readonly number[]): boolean {
  return Math.max(...values) - Math.min(...values) < 0.001
}

function sceneCamera(comp: Composition, { keys, origin }: CameraTrackScene, name: string): Layer {
  const camera = createLayer('camera', comp, { name })
  camera.transform.position = keyedProperty(keys, ({ position }) => position)
  camera.transform.orientation = keyedProperty(keys, ({ orientation }) => orientation)
  if (camera.props.type !== 'camera') return camera
  const zooms = keys.map(({ zoom }) => zoom)
  camera.props.camera.zoom = isSteady(zooms) ? staticProperty(zooms[0]!) : keyedProperty(keys, ({ zoom }) => zoom)
  const [xs, ys] = [keys.map(({ lensShift }) => lensShift.x), keys.map(({ lensShift }) => lensShift.y)]
  if (!isSteady([0, ...xs]) || !isSteady([0, ...ys])) {
    const isStill = isSteady(xs) && isSteady(ys)
    camera.props.camera.lensShift = isStill
      ? staticProperty(keys[0]!.lensShift)
      : keyedProperty(keys, ({ lensShift }) => lensShift)
  }
  camera.props.camera.focusDistance = staticProperty(vectorLength(subtractVectors(origin, keys[0]!.position)))
  return camera
}

function sceneSquare(comp: Composition, scene: SceneSurface, name: string): Layer {
  const side = Math.max(1, Math.round(scene.squareSize))
  const square = createLayer('shape', comp, { shapeKind: 'rectangle', shapeSize: { x: side, y: side }, name })
  setLayer3D(square, true)
  square.transform.position = staticProperty(scene.origin)
  square.transform.orientation = staticProperty(scene.surfaceOrientation)
  return square
}

interface NewScene {
  comp: Composition
  layer: Layer
  surface: SceneSurface
  /** Null when the surface joins the scene that is there. */
  scene: CameraTrackScene | null
}

function computeScene(layerId: string): NewScene | string {
  const comp = getActiveComp(getState().project)
  const layer = findLayer(comp, layerId)
  if (!comp || layer?.props.type !== 'video') return 'Select a video layer.'
  const solve = layer.props.video.tracking?.camera
  if (!isCameraSolveUsable(solve)) return 'This footage has no usable 3D camera solve.'
  if (!solve.origin) return 'Set an origin in the 3D Camera Tracker first.'
  const camera = comp.layers.find(isCameraLayer)
  if (camera && solve.scene?.cameraId === camera.id) {
    return { comp, layer, surface: surfaceInScene(solve.scene, solve.origin), scene: null }
  }
  if (camera) return 'This composition already has a camera. Remove it to add the one of the footage.'
  const scene = computeCameraTrackScene(solve, solve.origin, sceneSamples(comp, layer, solve), comp)
  return typeof scene === 'string' ? scene : { comp, layer, surface: scene, scene }
}

function buildCameraTrackScene(layerId: string): CameraSceneResult {
  const computed = computeScene(layerId)
  if (typeof computed === 'string') return { ok: false, error: computed }
  const { comp, layer, surface, scene } = computed
  const names = comp.layers.map(({ name }) => name)
  const camera = scene ? sceneCamera(comp, scene, uniqueName('3D Tracker Camera', names)) : null
  const square = sceneSquare(comp, surface, uniqueName('Track Square', camera ? [...names, camera.name] : names))
  const { inPoint, outPoint } = layer
  const shared = { inPoint, outPoint, solo: anySolo(comp.layers) }
  changeDocument((draft) => {
    const layers = getActiveComp(draft.project)!.layers
    const { props } = layers[comp.layers.indexOf(layer)]!
    if (scene && camera && props.type === 'video')
      props.video.tracking!.camera!.scene = { ...scene.space, cameraId: camera.id }
    const added = camera ? [camera, square] : [square]
    layers.splice(comp.layers.indexOf(layer), 0, ...added.map((each) => ({ ...each, ...shared })))
    draft.selectedLayerIds = [square.id]
  })
  if (!scene) return { ok: true, joins: true }
  if (scene.maxDrift <= 1) return { ok: true }
  return { ok: true, warning: 'The footage is scaled unevenly, so the scene drifts from it away from its middle.' }
}

export const cameraTrackSceneActions: CameraTrackSceneActions = { buildCameraTrackScene }
