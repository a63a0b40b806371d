import type { GizmoFrame } from '../../../document/layers/gizmo-frame.ts'
import type { Vec2, Vec3 } from '../../../document/records/value-types.ts'

export type GizmoOperation = 'move' | 'rotate' | 'scale'

/**
 * What a drag keeps to: the axis x, y or z (0 to 2); the view (3: its plane, all axes alike, or a turn about the line
 * of sight); the two axes besides x, y or z (4 to 6); or a free turn like that of a ball (7).
 */
export type GizmoConstraint = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7

export interface TransformEdit {
  /** Of the layer. */
  id: string
  path: 'transform.position' | 'transform.orientation' | 'transform.rotation' | 'transform.scale'
  value: Vec2 | Vec3 | number
}

/** What is drawn of a drag. Points are in units of the viewport. */
export interface GizmoDragFeedback {
  operation: GizmoOperation
  constraint: GizmoConstraint
  frame: GizmoFrame
  start: Vec2
  pointer: Vec2
  /** How far the drag has turned; 0 for other drags. */
  rotationDegrees: number
  /** What angles and distances are measured from. */
  pivot: Vec2
  /** Whether the distance from the pivot scales. */
  radial: boolean
  /** Of every layer, where each has its own. */
  guideFrames?: readonly GizmoFrame[]
}

export interface GizmoDrag {
  /**
   * The edits that bring the layers from their start to where the pointer has them. `fine` makes a tenth of the way,
   * `snap` goes in steps, and a typed number stands for the pointer.
   */
  editsAt(pointer: Vec2, fine: boolean, snap?: boolean, typed?: number): TransformEdit[]
  readonly feedback: GizmoDragFeedback
  /** The edits that undo the drag. */
  startEdits(): TransformEdit[]
}

export const isAxisConstraint = (constraint: GizmoConstraint): constraint is 0 | 1 | 2 => constraint <= 2

/** Of a plane, the axis that stands on it; null for other constraints. */
export function planeNormalAxis(constraint: GizmoConstraint): 0 | 1 | 2 | null {
  return constraint >= 4 && constraint <= 6 ? ((constraint - 4) as 0 | 1 | 2) : null
}

/** The axes along which a drag with this constraint goes; none where it follows the view. */
export function constrainedAxes(constraint: GizmoConstraint): readonly (0 | 1 | 2)[] {
  if (isAxisConstraint(constraint)) return [constraint]
  const normal = planeNormalAxis(constraint)
  return normal === null ? [] : ([0, 1, 2] as const).filter((axis) => axis !== normal)
}
