import type { GraphSeries, GraphSeriesChannel } from '../graph-series.ts'
import { drawGrids } from './graph-grid.ts'
import { type DrawnPoint, type GraphContent, handlesBetween, pointsBetween } from './graph-points.ts'
import type { GraphScale } from './graph-scale.ts'
import { type GraphViewState, scaleOf } from './graph-view.ts'
import { type CurveRun, sampleCurveRuns, type TimeWindow } from './sample-curve.ts'

const POINT_SIZE = 8
const OUTSIDE_ALPHA = 0.45
/** Beyond the plot, where half a point may still be seen. */
const OVERHANG = POINT_SIZE
const MIN_BLOCK = 64

interface Samples {
  window: TimeWindow
  pxPerSec: number
  runs: CurveRun[]
}

const samples = new WeakMap<GraphSeriesChannel, Samples>()

/** The times to sample: more than is in view, in steps, so that scrolling seldom needs new ones. */
export function curveSampleWindow({ inputs, width }: Pick<GraphViewState, 'inputs' | 'width'>): TimeWindow {
  const { scrollLeft, trackWidth, pxPerSec, trackPad } = inputs
  const timeOf = (x: number) => (x - trackPad) / pxPerSec
  if (width <= 0 || trackWidth <= 0) return { start: timeOf(0), end: timeOf(trackWidth) }
  const block = Math.max(MIN_BLOCK, Math.ceil(width / 2))
  const left = Math.floor(Math.max(0, scrollLeft) / block) * block
  const start = Math.max(0, left - width)
  return { start: timeOf(start), end: timeOf(Math.max(start, Math.min(trackWidth, left + block + 2 * width))) }
}

function runsOf(series: GraphSeries, channel: GraphSeriesChannel, window: TimeWindow, pxPerSec: number): CurveRun[] {
  const known = samples.get(channel)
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
  if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size)
  const context = canvas.getContext('2d')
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
  context.fillStyle = inputs.look.color
  drawGrids(context, scale, { width, height, fps: inputs.fps, duration: inputs.duration })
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
  for (const value of normalized ? [0, 1] : [0]) context.fillRect(0, Math.round(scale.yOf(value)), width, 1)
  if (normalized) {
    context.globalAlpha = 0.06
    context.fillRect(0, 0, width, Math.max(0, scale.yOf(1)))
    context.fillRect(0, scale.yOf(0), width, Math.max(0, height - scale.yOf(0)))
  }
  context.globalAlpha = 1
}

function pathOf(runs: readonly CurveRun[], scale: GraphScale): Path2D {
  const path = new Path2D()
  for (const run of runs) {
    path.moveTo(scale.xOf(run[0]!), scale.yOf(run[1]!))
    for (let at = 2; at < run.length; at += 2) path.lineTo(scale.xOf(run[at]!), scale.yOf(run[at + 1]!))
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
    const clampX = (time: number) => Math.min(width, Math.max(0, scale.xOf(time)))
    const [start, end] = [clampX(series.inPoint), clampX(series.outPoint)]
    const parts: [number, number, number[]][] = [
      [0, start, [1, 4]],
      [start, end, []],
      [end, width, [1, 4]],
    ]
    for (const channel of series.channels) {
      const path = pathOf(runsOf(series, channel, window, inputs.pxPerSec), scale)
      context.strokeStyle = series.colors[channel.key] ?? inputs.look.color
      for (const [from, to, dash] of parts) {
        if (to <= from) continue
        context.save()
        context.beginPath()
        context.rect(from, 0, to - from, height)
        context.clip()
        context.setLineDash(dash)
        context.stroke(path)
        context.restore()
      }
    }
  }
}

interface PointGroup {
  path: Path2D
  color: string
  isSelected: boolean
  alpha: number
  /** The pixel of the latest one: hundreds of baked keyframes may fall on it. */
  lastPixel: string
}

function drawPoints(context: CanvasRenderingContext2D, content: GraphContent, width: number, background: string) {
  const groups = new Map<string, PointGroup>()
  for (const point of pointsBetween(content, -OVERHANG, width + OVERHANG)) {
    const { x, y } = point
    const group = groupOf(groups, point)
    const pixel = `${Math.round(x)} ${Math.round(y)}`
    if (pixel === group.lastPixel) continue
    group.lastPixel = pixel
    group.path.rect(x - POINT_SIZE / 2, y - POINT_SIZE / 2, POINT_SIZE, POINT_SIZE)
  }
  context.lineWidth = 1.25
  for (const { path, color, isSelected, alpha } of [...groups.values()].sort(
    (a, b) => Number(a.isSelected) - Number(b.isSelected),
  )) {
    context.globalAlpha = alpha
    context.fillStyle = isSelected ? color : background
    context.strokeStyle = color
    context.fill(path)
    context.stroke(path)
  }
  context.globalAlpha = 1
}

function groupOf(groups: Map<string, PointGroup>, { series, channel, key, isSelected }: DrawnPoint): PointGroup {
  const isOutside = !isSelected && (key.time < series.inPoint || key.time >= series.outPoint)
  const color = series.colors[channel.key] ?? ''
  const name = `${color}|${isSelected}|${isOutside}`
  const known = groups.get(name)
  if (known) return known
  const group = { path: new Path2D(), color, isSelected, alpha: isOutside ? OUTSIDE_ALPHA : 1, lastPixel: '' }
  groups.set(name, group)
  return group
}

function drawHandles(context: CanvasRenderingContext2D, content: GraphContent, width: number, background: string) {
  context.lineWidth = 1
  for (const { series, channel, x, y, keyX, keyY } of handlesBetween(content, -OVERHANG, width + OVERHANG)) {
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
    context.strokeStyle = background
    context.stroke()
  }
}
