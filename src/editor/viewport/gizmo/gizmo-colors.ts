export const GIZMO_AXIS_COLORS = { x: '#f55b6a', y: '#83d13b', z: '#4b8efa' } as const
/** For handles that belong to no axis. */
export const NEUTRAL_GIZMO_COLOR = '#e6e6e6'
export const HOVERED_GIZMO_COLOR = '#ffffff'

/** Of the rotation rings, in screen pixels. */
export const RING_RADIUS = 76
