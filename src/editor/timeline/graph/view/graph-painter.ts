/*
 * Paints the whole plot onto a canvas: grids, reference lines, curves, keyframes and handles, in
 * this order, so that later ones cover earlier ones. Each painting starts from a cleared canvas
 * and takes everything from the view state. Only the sampled curves are kept between paintings,
 * per channel, because sampling costs more than drawing. The drawing functions share one context,
 * so each has to leave the opacity, clipping and dashes as the next one expects them.
 */
import type { GraphSeries, GraphSeriesChannel } from '../graph-series.ts'
import { drawGrids } from './graph-grid.ts'
import { type DrawnPoint, type GraphContent, handlesBetween, pointsBetween } from './graph-points.ts'
import type { GraphScale } from './graph-scale.ts'
import { type GraphViewState, scaleOf } from './graph-view.ts'
import { type CurveRun, sampleCurveRuns, type TimeWindow } from './sample-curve.ts'

const POINT_SIZE = 8
const OUTLINE = 1.25
/**
 * An outer square of 9.25 pixels around an inner one of 6.75 leaves a border 1.25 wide.
 */
const OUTER = POINT_SIZE + OUTLINE
const INNER = POINT_SIZE - OUTLINE
const OUTSIDE_ALPHA = 0.45
/** Beyond the plot, where half a point may still be seen. */
const OVERHANG = POINT_SIZE
/**
 * Keeps the steps of the sample window from becoming tiny in a narrow plot, where scrolling would
 * then sample again and again.
 */
const MIN_BLOCK = 64

interface Samples {
  window: TimeWindow
  pxPerSec: number
  runs: CurveRun[]
}

/**
 * Holds one entry per channel object, and keyframes aren't compared. An edited curve is sampled
 * anew only because its series is rebuilt with new channel objects; changing one in place would
 * leave the old curve on screen.
 */
const samples = new WeakMap<GraphSeriesChannel, Samples>()

/** The times to sample: more than is in view, in steps, so that scrolling seldom needs new ones. */
function curveSampleWindow({ inputs, width }: Pick<GraphViewState, 'inputs' | 'width'>): TimeWindow {
  const { scrollLeft, trackWidth, pxPerSec, trackPad } = inputs
  const timeOf = (x: number) => (x - trackPad) / pxPerSec
  // Before the plot has a width, the whole track is taken.
  if (width <= 0 || trackWidth <= 0) return { start: timeOf(0), end: timeOf(trackWidth) }
  const block = Math.max(MIN_BLOCK, Math.ceil(width / 2))
  // With a width of 800 the block is 400: a scroll position of 1000 is rounded down to 800, and
  // the window runs from 0 to 2800 on a track that long. It stays the same until the scroll
  // position reaches 1200.
  const left = Math.floor(Math.max(0, scrollLeft) / block) * block
  const start = Math.max(0, left - width)
  // The end never comes before the start, even when scrolled beyond the end of the track.
  return { start: timeOf(start), end: timeOf(Math.max(start, Math.min(trackWidth, left + block + 2 * width))) }
}

function runsOf(series: GraphSeries, channel: GraphSeriesChannel, window: TimeWindow, pxPerSec: number): CurveRun[] {
  const known = samples.get(channel)
  // Exact comparison is enough, as equal inputs yield equal windows. The zoom counts too, because
  // it sets how fine the samples are.
  const isSame = known?.pxPerSec === pxPerSec && known.window.start === window.start && known.window.end === window.end
  if (isSame) return known.runs
  const runs = sampleCurveRuns(series, channel, window, pxPerSec)
  samples.set(channel, { window, pxPerSec, runs })
  return runs
}

/** Makes the canvas as sharp as the screen. Answers what draws in pixels of the page. */
function prepare(canvas: HTMLCanvasElement, { inputs, width, height }: GraphViewState) {
  const { pixelRatio } = inputs.look
  const size = { width: Math.round(width * pixelRatio), height: Math.round(height * pixelRatio) }
  // Setting the size of a canvas clears it and resets its context, even if the size is the same,
  // so it is set only when it differs.
  if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size)
  const context = canvas.getContext('2d')
  // Replaces the transform instead of adding to it, so repeated paintings don't scale up further.
  context?.setTransform(pixelRatio, 0, 0, pixelRatio, 0, 0)
  context?.clearRect(0, 0, width, height)
  return context
}

/** Draws everything that lies in the plot: grids, curves, keyframes and their handles. */
export function paintGraph(canvas: HTMLCanvasElement, state: GraphViewState): void {
  const context = state.width > 0 && state.height > 0 ? prepare(canvas, state) : null
  if (!context) return
  const { inputs, series, width, height, normalized } = state
  const scale = scaleOf(state)
  // Serves the grids and the reference lines, which set only their opacity.
  context.fillStyle = inputs.look.color
  drawGrids(context, state)
  drawReferences(context, scale, width, height, normalized)
  drawCurves(context, state, scale)
  const content = { series, selection: inputs.selection, scale }
  drawPoints(context, content, width, inputs.look.background)
  if (state.showHandles) drawHandles(context, content, width, inputs.look.background)
}

function drawReferences(
  context: CanvasRenderingContext2D,
  scale: GraphScale,
  width: number,
  height: number,
  normalized: boolean,
) {
  context.globalAlpha = 0.35
  // Zero has a line in any case; normalized curves also get one at 1, their upper end.
  for (const value of normalized ? [0, 1] : [0]) context.fillRect(0, Math.round(scale.yOf(value)), width, 1)
  if (normalized) {
    context.globalAlpha = 0.06
    // Shades what lies above 1 and, below, what lies under 0. Where such an edge is out of view,
    // the height is 0 and nothing is shaded.
    context.fillRect(0, 0, width, Math.max(0, scale.yOf(1)))
    context.fillRect(0, scale.yOf(0), width, Math.max(0, height - scale.yOf(0)))
  }
  context.globalAlpha = 1
}

/** The part of the lines that lies between two places, from the last point before to the first one after. */
function pathOf(runs: readonly CurveRun[], scale: GraphScale, left: number, right: number): Path2D {
  const path = new Path2D()
  const [start, end] = [scale.timeAt(left), scale.timeAt(right)]
  for (const run of runs) {
    let at = 0
    // With points at 0, 1, 2 and 3 and a left edge at 1.5, this stops at 1, so the line enters
    // from outside. A point exactly on the edge isn't skipped, which keeps a vertical step there
    // whole.
    while (at + 2 < run.length && run[at + 2]! < start) at += 2
    path.moveTo(scale.xOf(run[at]!), scale.yOf(run[at + 1]!))
    for (at += 2; at < run.length; at += 2) {
      path.lineTo(scale.xOf(run[at]!), scale.yOf(run[at + 1]!))
      // Checked after drawing, so that the first point beyond the right edge is still connected.
      if (run[at]! > end) break
    }
  }
  return path
}

/** Solid while the layer is there, dotted before and after. */
function drawCurves(context: CanvasRenderingContext2D, state: GraphViewState, scale: GraphScale) {
  const { width, height, inputs } = state
  const window = curveSampleWindow(state)
  context.lineWidth = 1.5
  context.lineJoin = context.lineCap = 'round'
  for (const series of state.series) {
    // Held to the plot, so a part out of view has no width and is skipped. With a width of 600, a
    // layer from -50 to 400 is solid up to 400 and dotted from there.
    const clampX = (time: number) => Math.min(width, Math.max(0, scale.xOf(time)))
    const [start, end] = [clampX(series.inPoint), clampX(series.outPoint)]
    const parts: [number, number, number[]][] = [
      [0, start, [1, 4]],
      [start, end, []],
      [end, width, [1, 4]],
    ]
    for (const channel of series.channels) {
      const runs = runsOf(series, channel, window, inputs.pxPerSec)
      context.strokeStyle = series.colors[channel.key] ?? inputs.look.color
      for (const [from, to, dash] of parts) {
        if (to <= from) continue
        // A clip can only be narrowed, so restoring is what frees the canvas for the next part. It
        // also brings back the solid line, which the handles rely on.
        context.save()
        context.beginPath()
        context.rect(from, 0, to - from, height)
        context.clip()
        context.setLineDash(dash)
        context.stroke(pathOf(runs, scale, from, to))
        context.restore()
      }
    }
  }
}

/** Of baked keyframes, hundreds may fall on the same pixel: all but the first are left out. */
function createCrowdFilter() {
  const lastPixels = new Map<GraphSeriesChannel, number>()
  return ({ channel, x, y }: DrawnPoint): boolean => {
    // Packs both coordinates into one number: 3 and 7 give 3 * 65536 + 7 = 196615.
    const pixel = Math.round(x) * 65536 + Math.round(y)
    // Compares only with the channel's previous point, so the map stays small and a point that
    // returns to an earlier pixel is drawn again.
    const isFirst = lastPixels.get(channel) !== pixel
    lastPixels.set(channel, pixel)
    return isFirst
  }
}

/** Selected ones lie above the others. */
function drawPoints(context: CanvasRenderingContext2D, content: GraphContent, width: number, background: string) {
  const selected: DrawnPoint[] = []
  // Separate filters, or an unselected point could suppress a selected one on the same pixel.
  const [isShown, isSelectedShown] = [createCrowdFilter(), createCrowdFilter()]
  for (const point of pointsBetween(content, -OVERHANG, width + OVERHANG)) {
    if (!point.isSelected && isShown(point)) drawPoint(context, point, background)
    else if (point.isSelected && isSelectedShown(point)) selected.push(point)
  }
  // Without a background they are drawn filled.
  for (const point of selected) drawPoint(context, point, null)
  context.globalAlpha = 1
}

/** Hollow with a background. Filled rectangles cost a small part of what outlines do. */
function drawPoint(
  context: CanvasRenderingContext2D,
  { series, channel, key, isSelected, x, y }: DrawnPoint,
  background: string | null,
) {
  // The out point is exclusive: a keyframe exactly there is dimmed, one at the in point isn't.
  // Selected ones are never dimmed.
  const isOutside = !isSelected && (key.time < series.inPoint || key.time >= series.outPoint)
  context.globalAlpha = isOutside ? OUTSIDE_ALPHA : 1
  context.fillStyle = series.colors[channel.key] ?? channel.color
  context.fillRect(x - OUTER / 2, y - OUTER / 2, OUTER, OUTER)
  if (background === null) return
  context.fillStyle = background
  // Covers the middle of the square, and with it the curve underneath, which makes the point look
  // hollow.
  context.fillRect(x - INNER / 2, y - INNER / 2, INNER, INNER)
}

function drawHandles(context: CanvasRenderingContext2D, content: GraphContent, width: number, background: string) {
  context.lineWidth = 1
  for (const { series, channel, x, y, keyX, keyY } of handlesBetween(content, -OVERHANG, width + OVERHANG)) {
    // A canvas ignores an empty colour and keeps the one before.
    context.strokeStyle = context.fillStyle = series.colors[channel.key] ?? ''
    context.globalAlpha = 0.8
    context.beginPath()
    context.moveTo(keyX, keyY)
    context.lineTo(x, y)
    context.stroke()
    context.globalAlpha = 1
    context.beginPath()
    context.arc(x, y, 3.2, 0, 2 * Math.PI)
    context.fill()
    // A thin ring in the background's colour sets the dot apart from its line and from curves
    // beneath.
    context.strokeStyle = background
    context.stroke()
  }
}
