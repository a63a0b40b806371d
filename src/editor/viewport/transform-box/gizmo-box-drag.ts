import { gizmoFrame3D, sharedGizmoFrame } from '../../../document/layers/gizmo-frame.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { writeProperties } from '../../state/write-properties.ts'
import { type BoxDrag, type DragScene, layersDraggedWith } from '../drawing/box-drag.ts'
import { createGizmoDrag } from '../gizmo/gizmo-drag.ts'
import type { GizmoConstraint, GizmoOperation } from '../gizmo/gizmo-types.ts'

export interface GizmoPress {
  /** The layer at which the gizmo is shown. */
  layerId: string
  operation: GizmoOperation
  constraint: GizmoConstraint
  start: Vec2
  shiftKey: boolean
}

/** Moves, turns or scales the selected layers in space by a handle of the gizmo. */
export function createGizmoBoxDrag(scene: DragScene, press: GizmoPress): BoxDrag | null {
  const { comp, time, scale } = scene
  const { operation, constraint, start, shiftKey } = press
  const layers = layersDraggedWith(scene, press.layerId).filter(isLayer3D)
  const [first] = layers
  if (!first) return null
  const frame =
    layers.length > 1
      ? sharedGizmoFrame(comp, layers, time, undefined, 'global')
      : gizmoFrame3D(comp, first, time, undefined, editorStore.getState().gizmoSpace)
  const planeLock = shiftKey && operation !== 'rotate'
  const drag = frame && createGizmoDrag({ comp, layers, time, frame, operation, constraint, start, scale, planeLock })
  if (!drag) return null
  return {
    threshold: 0,
    update({ point, shiftKey: isFine, snapKey }) {
      writeProperties(drag.editsAt(point, isFine, snapKey), time)
      return { gizmo: drag.feedback }
    },
  }
}
