/*
 * Turns the solved camera of a video layer into a camera layer and a square lying on the chosen
 * surface. The footage is sampled at the composition's frames, and keys made from these samples
 * move the camera. Everything is computed or refused before the document changes, so a refusal
 * leaves it as it was. A fingerprint of the samples is stored with the scene, and a later build
 * uses it to tell whether the camera that is there still fits or must be moved along.
 */
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { shownFilmFrame } from '../../../document/evaluation/time-remap.ts'
import { subtractVectors, vectorLength } from '../../../document/geometry/vectors.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { anySolo } from '../../../document/records/solo-and-lock.ts'
import { isCameraLayer } from '../../../document/records/three-d-switch.ts'
import type { CameraTrack, ShownFootage } from '../../../document/records/tracking-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import {
  cameraKeysInScene,
  type CameraSceneKey,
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
import { arrangeKeyframes } from '../properties/handle-reach.ts'
import { keyedProperty } from '../properties/sampled-property.ts'
import { getState } from '../store-state.ts'
import { plainRecord } from '../working-copy.ts'

/**
 * `joins` tells that the surface was added to the scene that was there, and `follows` that its camera was brought back
 * to the footage, which had been retimed or moved.
 */
export type CameraSceneResult =
  | { ok: true; warning?: string; joins?: true; follows?: true }
  | { ok: false; error: string }

interface CameraTrackSceneActions {
  /** Adds a camera that moves like the one that filmed the footage, and a square on the chosen surface. */
  buildCameraTrackScene: (layerId: string) => CameraSceneResult
}

type ShownSpan = Omit<ShownFootage, 'mark'>

/** One for each frame of the composition in a span, which needn't be the one in which the footage is seen. */
function sceneSamples(
  comp: Composition,
  layer: Layer,
  solve: CameraTrack,
  { from, until }: ShownSpan,
): CameraSceneSample[] {
  const context = makeEvaluationContext(comp)
  // Frames count from the first at or after `from` up to, but not including, the one at `until`:
  // 0.5 to 1 second at 30 fps gives frames 15 to 29. The small tolerance keeps a product such as
  // 15.0000000001 from being rounded up to 16. An empty or reversed span gives no samples.
  const first = Math.ceil(from * comp.fps - 1e-6)
  const end = Math.ceil(until * comp.fps - 1e-6)
  return Array.from({ length: Math.max(0, end - first) }, (_, index) => {
    const time = (first + index) / comp.fps
    return {
      time,
      sourceFrame: shownFilmFrame(layer, solve, time, context),
      matrix: composeLayerMatrix2D(comp, layer, time, new Set([layer.id]), true),
    }
  })
}

/**
 * A fingerprint of how the footage is seen, in which the order of the values counts: 0, 2, 1 gives
 * 0, then 2000, then 31 * 2000 + 1000 = 63000. Rounding to thousandths makes it less sensitive to
 * tiny float differences, and the remainder keeps 31 times the mark below 2 ** 50, where integers
 * are still exact.
 */
function markOf(samples: readonly CameraSceneSample[]): number {
  const values = samples.flatMap(({ time, sourceFrame, matrix }) => [time, sourceFrame, ...matrix])
  return values.reduce((mark, value) => (31 * mark + Math.round(1000 * value)) % 2 ** 45, 0)
}

/** Whether a camera that was made for footage no longer suits it. It does when that was only trimmed. */
function hasChanged(comp: Composition, layer: Layer, solve: CameraTrack, now: ShownSpan): boolean {
  const before = solve.scene?.shown
  if (!before) return false
  // Footage seen from 1 to 5 seconds and now from 2 to 4 passes here, but from 0 to 4 it needs
  // keys that weren't made.
  if (now.from < before.from - 1e-6 || now.until > before.until + 1e-6) return true
  // Samples the old span, not the present one, since marks can be compared only over the same
  // frames.
  return markOf(sceneSamples(comp, layer, solve, before)) !== before.mark
}

function isSteady(values: readonly number[]): boolean {
  return Math.max(...values) - Math.min(...values) < 0.001
}

/** Puts keyframes in the place of those that lie between them: another piece of the film may have its own. */
function follow<Value extends PropertyValue>(
  property: AnimatedProperty<Value>,
  keys: readonly CameraSceneKey[],
  read: (key: CameraSceneKey) => Value,
  isStill = false,
) {
  const { value, keyframes } = keyedProperty(keys, read)
  // Needs at least one key. With keys from 2 to 4 seconds, keyframes at 1 and 5 stay and one at 3
  // goes; the tolerance catches those on the ends.
  const [start, end] = [keys[0]!.time - 1e-6, keys.at(-1)!.time + 1e-6]
  const present = plainRecord(property.keyframes)
  const others = present.filter(({ time }) => time < start || time > end)
  // A steady value may do without keyframes only when no other piece has any, since this stretch
  // would otherwise depend on theirs.
  const isPlain = isStill && others.length === 0
  property.value = value
  property.keyframes = isPlain ? [] : arrangeKeyframes(present, [...others, ...keyframes])
}

/** Changes the camera in place. */
function moveAlong({ transform, props }: Layer, keys: readonly CameraSceneKey[]) {
  if (props.type !== 'camera') return
  const { camera } = props
  follow(transform.position, keys, ({ position }) => position)
  follow((transform.orientation ??= staticProperty({ x: 0, y: 0, z: 0 })), keys, ({ orientation }) => orientation)
  follow(camera.zoom, keys, ({ zoom }) => zoom, isSteady(keys.map(({ zoom }) => zoom)))
  const [xs, ys] = [keys.map(({ lensShift }) => lensShift.x), keys.map(({ lensShift }) => lensShift.y)]
  // The added 0 makes this a test for no shift, not just for a constant one: a shift of 5
  // throughout is steady but lies 5 away from zero. A camera that already has a shift is written
  // even then, or its old value would stay.
  if (!camera.lensShift && isSteady([0, ...xs]) && isSteady([0, ...ys])) return
  camera.lensShift ??= staticProperty({ x: 0, y: 0 })
  follow(camera.lensShift, keys, ({ lensShift }) => lensShift, isSteady(xs) && isSteady(ys))
}

function sceneCamera(comp: Composition, { keys, origin }: CameraTrackScene, name: string): Layer {
  const camera = createLayer('camera', comp, { name })
  moveAlong(camera, keys)
  if (camera.props.type !== 'camera') return camera
  // The focus is set to the origin as seen from the first key, and keeps that distance while the
  // camera moves.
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
  shown: ShownFootage
  /** Null when the surface joins the scene that is there. */
  scene: CameraTrackScene | null
  /** The camera that is there, and its new way when the footage is no longer shown as it was. */
  oldCamera?: Layer
  newKeys?: CameraSceneKey[]
}

/**
 * Only reads the state; a string is the reason for refusing. A scene whose camera is gone is
 * computed anew when no other camera is there.
 */
function computeScene(layerId: string): NewScene | string {
  const comp = getActiveComp(getState().project)
  const layer = findLayer(comp, layerId)
  if (!comp || layer?.props.type !== 'video') return 'Select a video layer.'
  const solve = layer.props.video.tracking?.camera
  if (!isCameraSolveUsable(solve)) return 'This footage has no usable 3D camera solve.'
  if (!solve.origin) return 'Set an origin in the 3D Camera Tracker first.'
  const camera = comp.layers.find(isCameraLayer)
  // A layer from -1 to 12 seconds in a composition of 10 is sampled from 0 to 10.
  const span = { from: Math.max(0, layer.inPoint), until: Math.min(layer.outPoint, comp.duration) }
  const samples = sceneSamples(comp, layer, solve, span)
  const shown = { ...span, mark: markOf(samples) }
  if (camera && solve.scene?.cameraId === camera.id) {
    const surface = surfaceInScene(solve.scene, solve.origin)
    const newKeys = hasChanged(comp, layer, solve, span) ? cameraKeysInScene(solve, solve.scene, samples, comp) : []
    // A locked camera matters only when it has to move; a square can join its scene without
    // touching it.
    if (newKeys.length > 0 && camera.locked) return 'Unlock the camera, so that it can follow the footage as it is now.'
    return { comp, layer, surface, shown, scene: null, oldCamera: camera, newKeys }
  }
  if (camera) return 'This composition already has a camera. Remove it to add the one of the footage.'
  const scene = computeCameraTrackScene(solve, solve.origin, samples, comp)
  return typeof scene === 'string' ? scene : { comp, layer, surface: scene, shown, scene }
}

function buildCameraTrackScene(layerId: string): CameraSceneResult {
  const computed = computeScene(layerId)
  if (typeof computed === 'string') return { ok: false, error: computed }
  const { comp, layer, surface, shown, scene, oldCamera, newKeys = [] } = computed
  const names = comp.layers.map(({ name }) => name)
  const camera = scene ? sceneCamera(comp, scene, uniqueName('3D Tracker Camera', names)) : null
  const square = sceneSquare(comp, surface, uniqueName('Track Square', camera ? [...names, camera.name] : names))
  const { inPoint, outPoint } = layer
  // When some layer is soloed, the new ones are too, or they wouldn't be shown.
  const shared = { inPoint, outPoint, solo: anySolo(comp.layers) }
  changeDocument((draft) => {
    const layers = getActiveComp(draft.project)!.layers
    // Layers are found by their index in the composition read before, so nothing may be inserted
    // into the draft or removed from it until both lookups are done.
    const { props } = layers[comp.layers.indexOf(layer)]!
    const solve = props.type === 'video' ? props.video.tracking!.camera! : null
    if (solve && scene && camera) solve.scene = { ...scene.space, cameraId: camera.id, shown }
    if (solve?.scene && oldCamera && newKeys.length > 0) {
      const following = layers[comp.layers.indexOf(oldCamera)]!
      moveAlong(following, newKeys)
      // The camera's span only grows, so that other pieces keep it: 2 to 5 with footage from 4 to
      // 8 becomes 2 to 8.
      following.inPoint = Math.min(following.inPoint, inPoint)
      following.outPoint = Math.max(following.outPoint, outPoint)
      // Without the new mark, the next build would take the footage for changed again.
      solve.scene.shown = shown
    }
    const added = camera ? [camera, square] : [square]
    layers.splice(comp.layers.indexOf(layer), 0, ...added.map((each) => ({ ...each, ...shared })))
    draft.selectedLayerIds = [square.id]
  })
  if (!scene) return { ok: true, joins: true, ...(newKeys.length > 0 && { follows: true }) }
  if (scene.maxDrift <= 1) return { ok: true }
  return { ok: true, warning: 'The footage is scaled unevenly, so the scene drifts from it away from its middle.' }
}

export const cameraTrackSceneActions: CameraTrackSceneActions = { buildCameraTrackScene }
