/*
 * Turns orbiting, panning, zooming and framing into a change of one of three things: the
 * navigator's free pose, the framing of the camera's picture, or the camera layer itself. Each
 * call decides anew, from whether a framing is set and whether cameraLockTarget finds a camera
 * that may be moved. An orbit in camera view without such a camera leaves that view and goes on
 * freely from the camera's pose.
 */
import { MathUtils, type Quaternion, type Vector3 } from 'three'
import { cameraLayerView, compCameraView } from '../../../document/layers/layer-matrices.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { isCameraLayer, isLayer3D } from '../../../document/records/three-d-switch.ts'
import { isInteractionLocked } from '../../services/interaction-lock.ts'
import { findLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { writeProperties } from '../../state/write-properties.ts'
import { cameraPoseEdits } from './camera-pose-edits.ts'
import { type CameraFraming, framingScale } from './scene/scene-cameras.ts'
import { cameraPoseInScene, UNITS_PER_PIXEL } from './scene/scene-space.ts'
import type { View3D } from './view-3d.ts'
import { eyeOf, ownDirection, ViewNavigator } from './view-navigator.ts'

// What keys, menus and the pointer do to the view. With the camera locked to it, they move the camera layer instead,
// within the view's history gesture, which the caller closes.

const WHOLE_FRAME: CameraFraming = { zoom: 1, pan: { x: 0, y: 0 } }

/**
 * Null before the first frame, in the free view, without the lock option, and while the layer or
 * the editor is locked. The pose is read once, so moveBy counts from where the camera stood then;
 * fetch a new target for each move.
 */
function cameraLockTarget(view: View3D) {
  const { viewed, viewedCamera: layer } = view
  if (!viewed || !layer || !view.state.get().lockCameraToView) return null
  const { comp, time } = viewed
  if (isLayerLockedInComp(layer, comp) || isInteractionLocked()) return null
  const pose = cameraPoseInScene(comp, cameraLayerView(comp, layer, time, false))
  if (!pose) return null
  const moveTo = (eye: Vector3, quaternion: Quaternion) => {
    view.gesture.open()
    writeProperties(cameraPoseEdits(comp, { layer, time }, eye, quaternion), time)
  }
  // Along the camera's own axes: x to its right, y up, and negative z ahead.
  const moveBy = (x: number, y: number, z: number) =>
    moveTo(ownDirection(pose.quaternion, x, y, z).add(pose.position), pose.quaternion)
  return { comp, pose, moveTo, moveBy }
}

/** The free view goes on from where the camera stands. */
function exitCameraView(view: View3D) {
  if (!view.state.get().framing) return
  const { viewed } = view
  const pose = viewed && cameraPoseInScene(viewed.comp, compCameraView(viewed.comp, viewed.time))
  if (pose) view.navigator.setFromCamera(pose.position, pose.quaternion, pose.distance)
  view.state.set({ framing: null })
}

/** Leaves the camera view first. */
export function navigate(view: View3D, move: (navigator: ViewNavigator) => void): void {
  // The navigator notifies nobody, so the frame is asked for here. It also gets an animated step
  // going, which draw then carries on.
  exitCameraView(view)
  move(view.navigator)
  view.requestDraw()
}

export function toggleCameraView(view: View3D): void {
  if (view.state.get().framing) exitCameraView(view)
  else view.state.set({ framing: WHOLE_FRAME })
}

export function frameView(view: View3D, isSelectionOnly: boolean): void {
  if (view.state.get().framing) return view.state.set({ framing: WHOLE_FRAME })
  const { selectedLayerIds } = editorStore.getState()
  // Undefined stands for the whole scene, also when nothing is selected.
  const bounds = view.scene.bounds(isSelectionOnly && selectedLayerIds.length > 0 ? selectedLayerIds : undefined)
  if (bounds) navigate(view, (free) => free.frame(bounds.center, bounds.radius, view.size.width / view.size.height))
}

/** What orbits go round; null for the view's own target. */
export function selectionPivot(view: View3D): Vector3 | null {
  const { framing, lockCameraToView } = view.state.get()
  const comp = view.viewed?.comp
  // A locked camera can't go round itself, nor round what stays in place on its picture.
  const canPivot = (layer: Layer) => !(framing && lockCameraToView) || (isLayer3D(layer) && !isCameraLayer(layer))
  const ids = editorStore.getState().selectedLayerIds.filter((id) => {
    const layer = findLayer(comp, id)
    return layer && canPivot(layer)
  })
  return view.scene.bounds(ids)?.center ?? null
}

export function orbitView(view: View3D, orbit: (navigator: ViewNavigator) => void): void {
  const camera = cameraLockTarget(view)
  if (!camera) return navigate(view, orbit)
  // A throwaway navigator lets the same callback turn a camera layer. Its pose is where a step
  // ends, so the camera goes there at once, without the animation.
  const scratch = new ViewNavigator()
  scratch.setFromCamera(camera.pose.position, camera.pose.quaternion, camera.pose.distance)
  orbit(scratch)
  camera.moveTo(eyeOf(scratch.pose), scratch.pose.quaternion)
}

/** By screen pixels. */
export function panView(view: View3D, dx: number, dy: number): void {
  const { size } = view
  const { framing } = view.state.get()
  if (!framing) return navigate(view, (free) => free.pan(dx, dy, size.height, size.width / size.height))
  const camera = cameraLockTarget(view)
  if (!camera) return view.state.set({ framing: { ...framing, pan: { x: framing.pan.x + dx, y: framing.pan.y + dy } } })
  const { comp, pose } = camera
  // Without an orthoScale the widths cancel out, leaving UNITS_PER_PIXEL divided by the framing's
  // scale: at 0.5, each screen pixel counts double.
  const perPixel = (UNITS_PER_PIXEL * (pose.orthoScale ?? comp.width)) / comp.width / framingScale(size, comp, framing)
  // The camera moves against the pointer, so that the picture follows it.
  camera.moveBy(-dx * perPixel, dy * perPixel, 0)
}

/** A factor below 1 comes nearer. */
export function zoomView(view: View3D, factor: number, isStep = false): void {
  const { framing } = view.state.get()
  if (!framing) return navigate(view, (free) => (isStep ? free.dollyStep(factor) : free.dolly(factor)))
  const camera = cameraLockTarget(view)
  // At a distance of 10, a factor of 1.2 backs off by 2, and 0.05 goes 9 ahead, as the limit keeps
  // the camera short of its target. Otherwise the picture is scaled: 0.5 takes a zoom of 1 to 2.
  if (camera) camera.moveBy(0, 0, MathUtils.clamp(factor - 1, -0.9, 0.9) * camera.pose.distance)
  else view.state.set({ framing: { ...framing, zoom: MathUtils.clamp(framing.zoom / factor, 0.05, 40) } })
}
