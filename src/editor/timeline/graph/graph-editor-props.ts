import type { GraphTarget } from '../../state/graph/graph-types.ts'

/** What the timeline panel hands to the graph editor, which lies over the rows. */
export interface GraphEditorProps {
  /** The properties to plot. */
  graphs: readonly GraphTarget[]
  pxPerSec: number
  fps: number
  duration: number
  labelWidth: number
  /** Of the whole composition, margins included. */
  trackWidth: number
  trackPad: number
  scrollLeft: number
  /** Height of the ruler above it. */
  top: number
  /** Nothing can be edited now. */
  locked: boolean
  onFitTimeRange: (start: number, end: number) => void
  onTimeZoom: (factor: number, clientX: number) => void
  /** Answers whether the drag has begun; `onVertical` is told the way up or down. */
  onTimeZoomDragStart: (event: PointerEvent, element: HTMLElement, onVertical?: (dy: number) => void) => boolean
  timeZoomDragging: boolean
  onExit: () => void
}
