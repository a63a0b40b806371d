import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import { layerPlaneUnprojector } from '../../../../document/geometry/camera-projection.ts'
import { isCameraLayer } from '../../../../document/geometry/three-d-switch.ts'
import { readTransform } from '../../../../document/geometry/transform-values.ts'
import { withXY } from '../../../../document/geometry/vectors.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import type { PropertyWrite } from '../../../state/actions/property-values.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { changedLayers } from '../../gizmo/gizmo-drag.ts'
import { resizeCursor } from '../../transform-box/box-cursors.ts'
import { BOX_HANDLE_POINTS, cameraFor, projectBoxPoint, type ViewedScene } from '../layer-outlines.ts'
import { isShownIn3DView, layerSurfaceFrame, type SurfaceFrame } from '../shown-layers.ts'
import type { View3D } from '../view-3d.ts'

/** Screen pixels. */
const REACH = 7
/** Of the box's side: a handle this near to the anchor has nothing to pull by. */
const SHORTEST_LEVER = 1e-4

export interface BoxHandleHit {
  layer: Layer
  frame: SurfaceFrame
  /** On the box. */
  handle: Vec2
  cursor: string
}

/** The nearest handle of a selected layer within reach of a point of the canvas. */
export function hitBoxHandle(view: View3D, point: Vec2): BoxHandleHit | null {
  const { viewed } = view
  const { showBoxControls, activeTool } = editorStore.getState()
  if (!viewed || !showBoxControls || activeTool !== 'select') return null
  const { project, comp, time } = viewed
  let best: (BoxHandleHit & { distance: number }) | null = null
  for (const layer of view.transformable()) {
    const hasHandles = !isCameraLayer(layer) && isShownIn3DView(comp, layer, time, view.state.get().display)
    const frame = hasHandles ? layerSurfaceFrame(project, comp, layer, time) : null
    if (!frame) continue
    const cam = cameraFor(viewed, layer)
    for (const handle of BOX_HANDLE_POINTS) {
      const at = projectBoxPoint(frame, cam, handle)
      const distance = at ? Math.hypot(at.x - point.x, at.y - point.y) : Infinity
      if (!at || distance > REACH || (best && distance >= best.distance)) continue
      const center = projectBoxPoint(frame, cam, { x: 0, y: 0 })
      const cursor = center ? resizeCursor((Math.atan2(at.y - center.y, at.x - center.x) * 180) / Math.PI) : 'move'
      best = { layer, frame, handle, cursor, distance }
    }
  }
  return best
}

/** What keeps the handle under the pointer, for all the layers alike. Null when the handle lies on the anchor. */
export function createBoxScale(
  viewed: ViewedScene,
  { layer, frame: { world, center, size }, handle }: BoxHandleHit,
  layers: readonly Layer[],
): ((point: Vec2, isUniform: boolean) => PropertyWrite[]) | null {
  const { comp, time } = viewed
  const anchor = readTransform(comp, layer, layer.transform.anchor, 'anchor', time, true)
  const leverOn = (axis: 'x' | 'y') => {
    const lever = handle[axis] === 0 ? 0 : handle[axis] - (anchor[axis] - center[axis]) / size[axis]
    return Math.abs(lever) > SHORTEST_LEVER ? lever : 0
  }
  const lever = { x: leverOn('x'), y: leverOn('y') }
  if (lever.x === 0 && lever.y === 0) return null
  const toLayer = layerPlaneUnprojector(world, cameraFor(viewed, layer))
  const targets = changedLayers(comp, layers, 'scale').map(({ id, transform }) => ({
    id,
    scale: interpolateKeyframes(transform.scale, time),
  }))

  return (point, isUniform) => {
    const hit = toLayer(point)
    if (!hit) return []
    const pull = { x: (hit.x - anchor.x) / size.x, y: (hit.y - anchor.y) / size.y }
    const along = (pull.x * lever.x + pull.y * lever.y) / (lever.x ** 2 + lever.y ** 2)
    const factor = (axis: 'x' | 'y') => (isUniform ? along : lever[axis] === 0 ? 1 : pull[axis] / lever[axis])
    return targets.map(({ id, scale }) => ({
      id,
      path: 'transform.scale',
      value: withXY(scale, scale.x * factor('x'), scale.y * factor('y')),
    }))
  }
}
