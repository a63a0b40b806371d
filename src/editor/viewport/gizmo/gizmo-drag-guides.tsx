/*
 * Draws the guides of a running gizmo drag from its feedback: lines along the constrained axes,
 * the swept sector of a turn or the circle of a free one, and a dashed line from the pivot to the
 * pointer. Widths, dashes and the circle's radius are divided by the scale, so they keep their
 * size on screen at any zoom. The component holds no state and follows the feedback it is given.
 */
import { axisDragLine, rotationDragArc } from '../../../document/layers/gizmo-drag.ts'
import { GIZMO_AXIS_NAMES } from '../../../document/layers/gizmo-frame.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { GIZMO_AXIS_COLORS, NEUTRAL_GIZMO_COLOR, RING_RADIUS } from './gizmo-colors.ts'
import { constrainedAxes, type GizmoDragFeedback, isAxisConstraint } from './gizmo-types.ts'

interface GizmoGuidesProps {
  feedback: GizmoDragFeedback
  /** Screen pixels per unit of the drawing. */
  scale: number
  /** How far lines along the axes reach. */
  guideExtent: number
}

/** A path of straight lines; what has no length isn't drawn. */
export function linesPath(runs: readonly (readonly Vec2[])[], isClosed = false): string {
  // Each run becomes its own subpath: the points (0, 0) and (10, 0) give "M0 0L10 0", with a Z at
  // the end when closed. If no run has two points, the result is an empty path.
  return runs
    .filter((run) => run.length > 1)
    .map((run) => `M${run.map(({ x, y }) => `${x} ${y}`).join('L')}${isClosed ? 'Z' : ''}`)
    .join('')
}

/** What a running drag goes along or round. Belongs into an SVG. */
export function GizmoDragGuides({ feedback, scale, guideExtent }: GizmoGuidesProps) {
  // A single drag has just its own frame. Combined drags can pass one frame for each layer, and
  // then every one of them gets its lines.
  const { operation, constraint, frame, guideFrames = [frame], pivot, pointer, radial } = feedback
  // The same axis comes up once for each frame, so the key needs the frame's index too.
  const lines = guideFrames.flatMap((guideFrame, index) =>
    constrainedAxes(constraint).map((axis) => ({
      key: `${index}-${axis}`,
      name: GIZMO_AXIS_NAMES[axis],
      line: axisDragLine(guideFrame, operation, axis, guideExtent),
    })),
  )
  // The group ignores the pointer, so guides drawn under it can't catch its events.
  return (
    <g pointerEvents="none" data-gizmo-drag={operation} data-gizmo-constraint={constraint} fill="none">
      {lines.map(
        ({ key, name, line }) =>
          line && (
            <path
              key={key}
              data-gizmo-axis-guide={name}
              d={linesPath([line])}
              stroke={GIZMO_AXIS_COLORS[name]}
              strokeWidth={1 / scale}
              opacity={0.65}
            />
          ),
      )}
      {operation === 'rotate' && constraint !== 7 && <RotationSweep feedback={feedback} scale={scale} />}
      {operation === 'rotate' && constraint === 7 && (
        <circle
          cx={pivot.x}
          cy={pivot.y}
          r={RING_RADIUS / scale}
          stroke={NEUTRAL_GIZMO_COLOR}
          strokeWidth={1.5 / scale}
        />
      )}
      {(operation === 'rotate' || radial) && (
        <path
          data-gizmo-pointer-guide
          d={linesPath([[pivot, pointer]])}
          stroke={NEUTRAL_GIZMO_COLOR}
          strokeWidth={1 / scale}
          strokeDasharray={4 / scale}
          opacity={0.8}
        />
      )}
    </g>
  )
}

function RotationSweep({ feedback, scale }: Omit<GizmoGuidesProps, 'guideExtent'>) {
  const { constraint, frame, start, rotationDegrees, pivot } = feedback
  // A turn about the line of sight has no axis of its own; it is drawn as 3, in the neutral color.
  const axis = isAxisConstraint(constraint) ? constraint : 3
  const color = axis === 3 ? NEUTRAL_GIZMO_COLOR : GIZMO_AXIS_COLORS[GIZMO_AXIS_NAMES[axis]]
  // Built from the noted degrees and not from the pointer, so with snapping the sector stops at
  // the step while the dashed line still follows the pointer.
  const swept = rotationDragArc(frame, axis, start, rotationDegrees, scale)
  return (
    <g data-gizmo-rotation-sweep stroke={color} strokeWidth={1 / scale}>
      <path d={linesPath(swept.sectors, true)} fill={color} fillOpacity={0.18} stroke="none" />
      <path d={linesPath(swept.arc)} strokeWidth={3 / scale} />
      <path d={linesPath([[pivot, swept.start]])} opacity={0.5} />
      <path d={linesPath([[pivot, swept.end]])} />
    </g>
  )
}
