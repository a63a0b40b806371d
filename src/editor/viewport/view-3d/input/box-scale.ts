import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import { withXY } from '../../../../document/geometry/vectors.ts'
import { readTransform } from '../../../../document/layers/transform-values.ts'
import type { Layer } from '../../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import type { PropertyWrite } from '../../../state/actions/property-values.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { changedLayers } from '../../gizmo/gizmo-drag.ts'
import { findGrabbedPart, type GrabbedPart } from '../../transform-box/grabbed-part.ts'
import { boxesOnCanvas, type ViewedScene } from '../layer-outlines.ts'
import { isShownIn3DView } from '../shown-layers.ts'
import type { View3D } from '../view-3d.ts'

/** Of the box's side: a handle this near to the anchor has nothing to pull by. */
const SHORTEST_LEVER = 1e-4

/** The handle of a selected layer at a point of the canvas. */
export function hitBoxHandle(view: View3D, point: Vec2): GrabbedPart | null {
  const { viewed } = view
  const { showBoxControls, activeTool } = editorStore.getState()
  if (!viewed || !showBoxControls || activeTool !== 'select') return null
  const { comp, time } = viewed
  const { display } = view.state.get()
  const layers = view.transformable().filter((layer) => isShownIn3DView(comp, layer, time, display))
  return findGrabbedPart(boxesOnCanvas(viewed, layers), point, 1, false)
}

/** What keeps the handle under the pointer, for all the layers alike. Null when the handle lies on the anchor. */
export function createBoxScale(
  { comp, time }: ViewedScene,
  { box, handle }: GrabbedPart,
  layers: readonly Layer[],
): ((point: Vec2, isUniform: boolean) => PropertyWrite[]) | null {
  const { layer, centerLocal: center, size, plane } = box
  const anchor = readTransform(comp, layer, layer.transform.anchor, 'anchor', time, true)
  const leverOn = (axis: 'x' | 'y') => {
    const lever = handle[axis] === 0 ? 0 : handle[axis] / 2 - (anchor[axis] - center[axis]) / size[axis]
    return Math.abs(lever) > SHORTEST_LEVER ? lever : 0
  }
  const lever = { x: leverOn('x'), y: leverOn('y') }
  if (lever.x === 0 && lever.y === 0) return null
  const targets = changedLayers(comp, layers, 'scale').map(({ id, transform }) => ({
    id,
    scale: interpolateKeyframes(transform.scale, time),
  }))

  return (point, isUniform) => {
    const hit = plane?.toLocal(point)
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
