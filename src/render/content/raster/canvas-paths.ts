import { contourCubics } from '../../../document/paths/bezier.ts'
import { listContours } from '../../../document/paths/path-model.ts'
import { hasDash, type StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import type { StrokeCap } from '../../../document/records/layer-types.ts'
import type { PathValue, Vec2 } from '../../../document/records/value-types.ts'

export type Canvas2D = OffscreenCanvasRenderingContext2D

const isSamePoint = (a: Vec2, b: Vec2) => a.x === b.x && a.y === b.y

export function canvasPathOf(path: PathValue): Path2D {
  const outline = new Path2D()
  for (const contour of listContours(path)) {
    const [first] = contour.vertices
    if (!first) continue
    outline.moveTo(first.p.x, first.p.y)
    for (const [start, a, b, end] of contourCubics(contour)) {
      // Along curves the canvas measures dashes less exactly.
      if (isSamePoint(start, a) && isSamePoint(b, end) && !isSamePoint(start, end)) outline.lineTo(end.x, end.y)
      else outline.bezierCurveTo(a.x, a.y, b.x, b.y, end.x, end.y)
    }
    if (contour.closed) outline.closePath()
  }
  return outline
}

/** Adds points joined by straight lines to the canvas's path. */
export function tracePoints(canvas: Canvas2D | Path2D, points: readonly Vec2[], closed: boolean): void {
  for (const [i, { x, y }] of points.entries()) {
    if (i === 0) canvas.moveTo(x, y)
    else canvas.lineTo(x, y)
  }
  if (closed) canvas.closePath()
}

/** Strokes each list of points as an open line. */
export function strokePolylines(canvas: Canvas2D, lines: readonly (readonly Vec2[])[]): void {
  for (const points of lines) {
    if (points.length < 2) continue
    canvas.beginPath()
    tracePoints(canvas, points, false)
    canvas.stroke()
  }
}

/** Positive offsets move the dashes forward. */
export function applyDashPattern(canvas: Canvas2D, extras: StrokeExtras, cap: StrokeCap = 'butt'): void {
  if (!hasDash(extras)) return
  canvas.setLineDash([extras.dash, extras.dashGap > 0.01 ? extras.dashGap : extras.dash])
  canvas.lineDashOffset = -extras.dashOffset
  canvas.lineCap = cap
}

/** How many pixels the canvas has for one unit of what is drawn. */
export function canvasScale(canvas: Canvas2D): number {
  const { a, b, c, d } = canvas.getTransform()
  return Math.max(1e-6, Math.sqrt(Math.abs(a * d - b * c)))
}
