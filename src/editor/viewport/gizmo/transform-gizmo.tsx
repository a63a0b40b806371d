import { useState, type PointerEvent, type ReactNode } from 'react'
import { GIZMO_AXIS_NAMES } from '../../../document/layers/gizmo-frame.ts'
import { type GizmoHandleGeometry, gizmoHandles3D } from '../../../document/layers/gizmo-handles.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { GIZMO_AXIS_COLORS, HOVERED_GIZMO_COLOR, NEUTRAL_GIZMO_COLOR, RING_RADIUS } from './gizmo-colors.ts'
import { GizmoDragGuides, linesPath } from './gizmo-drag-guides.tsx'
import {
  constrainedAxes,
  type GizmoConstraint,
  type GizmoDragFeedback,
  type GizmoOperation,
  planeNormalAxis,
} from './gizmo-types.ts'

type AxisName = 'x' | 'y' | 'z'

/** The name of each handle, in its attribute "data-gizmo-part". */
type GizmoPart =
  | `move-${AxisName | `plane-${AxisName}` | 'view'}`
  | `rotate-${AxisName | 'view' | 'trackball'}`
  | `scale-${AxisName | `plane-${AxisName}` | 'uniform'}`

type OnPress = (constraint: GizmoConstraint, event: PointerEvent) => void

interface TransformGizmoProps {
  handles: GizmoHandleGeometry
  /** Screen pixels per unit of the drawing. */
  scale: number
  components?: { location: boolean; rotation: boolean; scale: boolean }
  planeHandles?: boolean
  /** Where the disc of the free turn lets presses through to whoever holds the gizmo, as the data of a path. */
  keptFree?: string
  /** Of the drag that is running. */
  feedback?: GizmoDragFeedback | null
  guideExtent?: number
  /** For any button; the owner of the gizmo starts the drag. */
  onMoveDown: OnPress
  onRotateDown: OnPress
  onScaleDown: OnPress
}

/** One thing to grab, as it is drawn and as large as it can be hit. */
interface Handle {
  part: GizmoPart
  operation: GizmoOperation
  constraint: GizmoConstraint
  tooltip: string
  axis?: 0 | 1 | 2
  /** Its outline and fill come from the colour that it has now. */
  draw?: (color: string, isHovered: boolean) => ReactNode
  hitArea: ReactNode
}

const ALL_COMPONENTS = { location: true, rotation: true, scale: true }
const PLANE_NAMES = ['YZ', 'XZ', 'XY'] as const

/** The handles that move, turn and scale layers in space. Belongs into an SVG. */
export function TransformGizmo(props: TransformGizmoProps) {
  const { scale, feedback, keptFree, guideExtent = 5000 / scale } = props
  const [hovered, setHovered] = useState<GizmoPart | null>(null)
  const onPress = { move: props.onMoveDown, rotate: props.onRotateDown, scale: props.onScaleDown }
  const handles = shownHandles(props)
  const firstAbove = handles.findIndex(({ part }) => part !== 'rotate-trackball')
  const drawn = handles.map(({ part, operation, constraint, tooltip, axis, draw, hitArea }) => {
    const isHovered = part === hovered && !feedback
    const own = axis === undefined ? NEUTRAL_GIZMO_COLOR : GIZMO_AXIS_COLORS[GIZMO_AXIS_NAMES[axis]]
    return (
      <g
        key={part}
        data-gizmo-part={part}
        data-app-tooltip={tooltip}
        onPointerEnter={() => setHovered(part)}
        onPointerLeave={() => setHovered((present) => (present === part ? null : present))}
        onPointerDown={(event) => onPress[operation](constraint, event)}
      >
        <g pointerEvents="none">{draw?.(isHovered ? HOVERED_GIZMO_COLOR : own, isHovered)}</g>
        {!feedback && hitArea}
      </g>
    )
  })
  return (
    <g pointerEvents={feedback ? 'none' : undefined}>
      {feedback && <GizmoDragGuides feedback={feedback} scale={scale} guideExtent={guideExtent} />}
      {drawn.slice(0, firstAbove)}
      {keptFree && !feedback && <path data-under-gizmo d={keptFree} fill="none" pointerEvents="fill" />}
      {drawn.slice(firstAbove)}
    </g>
  )
}

/** In the order in which they lie on each other. */
function shownHandles(props: TransformGizmoProps): Handle[] {
  const { feedback, components = ALL_COMPONENTS, planeHandles = false, scale } = props
  // While they are turned, the rings stay where they were taken hold of.
  const handles = feedback?.operation === 'rotate' ? gizmoHandles3D(feedback.frame, scale) : props.handles
  const drawing: Drawing = { handles, px: 1 / scale, components, isDragged: Boolean(feedback) }
  const { rotation, location, scale: hasScale } = components
  const all = [
    ...(rotation ? ringHandles(drawing) : []),
    ...(planeHandles && (location || hasScale) ? planeSquares(drawing) : []),
    ...(hasScale ? scaleBoxes(drawing) : []),
    ...(location ? moveArrows(drawing) : []),
    ...(hasScale ? [centerRing(drawing, 'scale-uniform', location ? 14 : 11)] : []),
    ...(location ? [centerRing(drawing, 'move-view', 7)] : []),
  ]
  return feedback ? all.filter((handle) => takesPart(handle, feedback)) : all
}

/** A drag leaves only the handles that belong to it. */
function takesPart({ operation, constraint, axis, part }: Handle, drag: GizmoDragFeedback): boolean {
  if (part === 'rotate-view') return drag.operation === 'rotate' && drag.constraint === 3
  if (operation !== drag.operation || axis === undefined) return false
  if (planeNormalAxis(constraint) !== null) return constraint === drag.constraint
  return constrainedAxes(drag.constraint).includes(axis)
}

interface Drawing {
  handles: GizmoHandleGeometry
  /** A screen pixel in units of the drawing. */
  px: number
  components: { location: boolean; rotation: boolean; scale: boolean }
  isDragged: boolean
}

/** An invisible band along a line, for the pointer. */
const band = (d: string, width: number) => <path d={d} fill="none" strokeWidth={width} pointerEvents="stroke" />

function circlePath({ x, y }: Vec2, radius: number): string {
  return `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0 ${-2 * radius} 0Z`
}

function ringHandles({ handles, px, components, isDragged }: Drawing): Handle[] {
  const { origin, rings, viewRadius } = handles
  const operation = 'rotate'
  const viewRing = circlePath(origin, viewRadius)
  const disc = circlePath(origin, RING_RADIUS * px)
  // Where there are other handles too, those behind the gizmo's centre would lie over them.
  const isWhole = isDragged || !(components.location || components.scale)
  return [
    {
      part: 'rotate-trackball',
      operation,
      constraint: 7,
      tooltip: 'Trackball rotation',
      draw: (_, isHovered) => isHovered && <path d={disc} fill={HOVERED_GIZMO_COLOR} fillOpacity={0.07} />,
      hitArea: <path d={disc} fill="none" pointerEvents="fill" />,
    },
    {
      part: 'rotate-view',
      operation,
      constraint: 3,
      tooltip: 'Rotate around view',
      draw: (color) => <path d={viewRing} fill="none" stroke={color} strokeWidth={1.5 * px} />,
      hitArea: band(viewRing, 8 * px),
    },
    ...rings.flatMap(({ runs, frontRuns }, index): Handle[] => {
      const axis = index as 0 | 1 | 2
      const name = GIZMO_AXIS_NAMES[axis]
      const d = linesPath(isWhole ? runs : frontRuns)
      const draw: Handle['draw'] = (color) => <path d={d} fill="none" stroke={color} strokeWidth={2 * px} />
      const tooltip = `Rotate ${name.toUpperCase()}`
      if (!d) return []
      return [{ part: `rotate-${name}`, operation, constraint: axis, axis, tooltip, draw, hitArea: band(d, 10 * px) }]
    }),
  ]
}

function planeSquares({ handles, px, components }: Drawing): Handle[] {
  const operation = components.location ? 'move' : 'scale'
  return handles.planes.map(({ axis: index, points }) => {
    const axis = index as 0 | 1 | 2
    const d = linesPath([points], true)
    return {
      part: `${operation}-plane-${GIZMO_AXIS_NAMES[axis]}`,
      operation,
      constraint: (4 + axis) as GizmoConstraint,
      axis,
      tooltip: `${operation === 'move' ? 'Move' : 'Scale'} ${PLANE_NAMES[axis]}`,
      draw: (color, isHovered) => (
        <path
          d={d}
          fill={color}
          fillOpacity={isHovered ? 0.65 : 0.25}
          stroke={color}
          strokeOpacity={0.8}
          strokeWidth={px}
        />
      ),
      hitArea: <path d={d} fill="none" pointerEvents="fill" />,
    }
  })
}

function squarePath({ x, y }: Vec2, side: number): string {
  return `M${x - side / 2} ${y - side / 2}h${side}v${side}h${-side}Z`
}

function scaleBoxes({ handles, px }: Drawing): Handle[] {
  const { origin } = handles
  return handles.scale.map(({ axis: index, pos }) => {
    const axis = index as 0 | 1 | 2
    const name = GIZMO_AXIS_NAMES[axis]
    return {
      part: `scale-${name}`,
      operation: 'scale',
      constraint: axis,
      axis,
      tooltip: `Scale ${name.toUpperCase()}`,
      draw: (color) => (
        <>
          <path d={linesPath([[origin, pos]])} stroke={color} strokeWidth={2 * px} />
          <path d={squarePath(pos, 9 * px)} fill={color} />
        </>
      ),
      hitArea: <path d={squarePath(pos, 14 * px)} fill="none" pointerEvents="fill" />,
    }
  })
}

function moveArrows({ handles, px }: Drawing): Handle[] {
  const { origin } = handles
  return handles.move.flatMap(({ degenerate, tip }, index): Handle[] => {
    if (degenerate) return []
    const axis = index as 0 | 1 | 2
    const name = GIZMO_AXIS_NAMES[axis]
    const length = Math.hypot(tip.x - origin.x, tip.y - origin.y) || 1
    const x = (tip.x - origin.x) / length
    const y = (tip.y - origin.y) / length
    const base = { x: tip.x - x * 13 * px, y: tip.y - y * 13 * px }
    const side = 4.5 * px
    const head = [tip, { x: base.x - y * side, y: base.y + x * side }, { x: base.x + y * side, y: base.y - x * side }]
    return [
      {
        part: `move-${name}`,
        operation: 'move',
        constraint: axis,
        axis,
        tooltip: `Move ${name.toUpperCase()}`,
        draw: (color) => (
          <>
            <path d={linesPath([[origin, base]])} stroke={color} strokeWidth={2 * px} />
            <path d={linesPath([head], true)} fill={color} />
          </>
        ),
        hitArea: band(linesPath([[origin, tip]]), 13 * px),
      },
    ]
  })
}

/** Invisible, round the gizmo's centre. */
function centerRing({ handles, px }: Drawing, part: 'scale-uniform' | 'move-view', radius: number): Handle {
  const isMove = part === 'move-view'
  return {
    part,
    operation: isMove ? 'move' : 'scale',
    constraint: 3,
    tooltip: isMove ? 'Move in view plane' : 'Scale uniformly',
    hitArea: band(circlePath(handles.origin, radius * px), 8 * px),
  }
}
