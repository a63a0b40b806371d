import { smoothedTrackerSamples, trackerPositionAtFrame } from '../../../document/evaluation/tracker-samples.ts'
import type { Tracker } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import {
  HANDLE_OUTLINE_COLOR,
  OVERLAY_HALO_COLOR,
  OVERLAY_HALO_WIDTH,
  OVERLAY_LINE_WIDTH,
} from '../../kit/tool-windows/overlay-style.ts'
import { trackerLabelColor } from '../../state/label-colors.ts'
import { toView, type ViewerTransform } from './viewer-transform.ts'

type Context = CanvasRenderingContext2D

const CROSS_REACH = 6
const HANDLE_SIDE = 7
const PAST_COLOR = 'rgba(255, 0, 0, 0.9)'
const FUTURE_COLOR = 'rgba(0, 80, 255, 0.9)'

/** Strokes the current path. */
export function strokeWith(context: Context, color: string, width: number): void {
  context.strokeStyle = color
  context.lineWidth = width
  context.stroke()
}

function strokeWithHalo(context: Context, color: string) {
  strokeWith(context, OVERLAY_HALO_COLOR, OVERLAY_HALO_WIDTH)
  strokeWith(context, color, OVERLAY_LINE_WIDTH)
}

export function traceCross(context: Context, { x, y }: Vec2, reach: number): void {
  context.moveTo(x - reach, y)
  context.lineTo(x + reach, y)
  context.moveTo(x, y - reach)
  context.lineTo(x, y + reach)
}

function beginBox(context: Context, { x, y }: Vec2, width: number, height = width) {
  context.beginPath()
  context.rect(x - width / 2, y - height / 2, width, height)
}

/** The track box with a cross in its middle. */
export function drawTrackBox(context: Context, tracker: Tracker, center: Vec2, scale: number, crossReach: number) {
  beginBox(context, center, tracker.trackSize * scale)
  traceCross(context, center, crossReach)
  strokeWithHalo(context, trackerLabelColor(tracker))
}

export function drawTracker(
  context: Context,
  view: ViewerTransform,
  tracker: Tracker,
  frame: number,
  isSelected: boolean,
) {
  const center = toView(view, trackerPositionAtFrame(tracker, frame))
  context.save()
  context.globalAlpha = isSelected ? 1 : 0.5
  drawTrackBox(context, tracker, center, view.scale, CROSS_REACH)
  if (isSelected) drawSelectionParts(context, tracker, center, view.scale)
  context.restore()
}

function drawSelectionParts(context: Context, tracker: Tracker, center: Vec2, scale: number) {
  const color = trackerLabelColor(tracker)
  const search = { x: (tracker.searchSize.x * scale) / 2, y: (tracker.searchSize.y * scale) / 2 }
  const track = (tracker.trackSize * scale) / 2
  beginBox(context, center, 2 * search.x, 2 * search.y)
  context.setLineDash([4, 3])
  strokeWithHalo(context, color)
  context.setLineDash([])
  context.fillStyle = color
  for (const corner of [{ x: track, y: track }, search]) {
    beginBox(context, { x: center.x + corner.x, y: center.y + corner.y }, HANDLE_SIDE)
    context.fill()
    strokeWith(context, HANDLE_OUTLINE_COLOR, OVERLAY_LINE_WIDTH)
  }
  const label = [tracker.name, center.x - search.x, center.y - search.y - 4] as const
  context.font = '10px sans-serif'
  context.lineJoin = 'round'
  context.strokeStyle = OVERLAY_HALO_COLOR
  context.lineWidth = OVERLAY_HALO_WIDTH
  context.strokeText(...label)
  context.fillText(...label)
}

function fillDot(context: Context, { x, y }: Vec2, radius: number, color: string) {
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.fillStyle = color
  context.fill()
}

/** Where a tracker was found within `reach` frames before and after one. */
export function drawMotionPath(
  context: Context,
  view: ViewerTransform,
  tracker: Tracker,
  frame: number,
  reach: number,
) {
  const samples = smoothedTrackerSamples(tracker)
  const pointsFrom = (first: number) =>
    Array.from({ length: reach + 1 }, (_, index) => samples[first + index]).flatMap((sample) =>
      sample?.ok ? [toView(view, sample)] : [],
    )
  const [past, future] = [pointsFrom(frame - reach), pointsFrom(frame)]
  const now = samples[frame]?.ok ? future[0] : undefined
  if (past.length + future.length - (now ? 1 : 0) < 2) return
  drawTrail(context, past, PAST_COLOR)
  drawTrail(context, future, FUTURE_COLOR)
  if (!now) return
  fillDot(context, now, 4, 'rgba(0,0,0,0.8)')
  fillDot(context, now, 3, '#ffffff')
}

function drawTrail(context: Context, points: readonly Vec2[], color: string) {
  context.beginPath()
  for (const { x, y } of points) context.lineTo(x, y)
  strokeWith(context, color, OVERLAY_LINE_WIDTH)
  for (const point of points) fillDot(context, point, 1.5, color)
}
