import { toCssRgba } from '../../../document/color/color-conversions.ts'
import { hasTaper, type StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import type { StrokeJoin, StrokePosition } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { type Canvas2D, strokePolylines } from '../../content/raster/canvas-paths.ts'
import type { StrokeColor } from './path-gradient.ts'
import { pieOverlap, replaceFill } from './stroke-ribbon.ts'
import { fillTaperedStroke, strokeGradientAlongPath, type StrokePart, taperedHalfWidth } from './tapered-stroke.ts'

/** What strokes a shape: one style, or colours that change along the way. */
export interface StrokeInk {
  style: string | CanvasGradient
  colorAt?: StrokeColor | undefined
}

interface OneSidedStroke {
  position: Exclude<StrokePosition, 'center'>
  outline: Path2D
  fillRule: CanvasFillRule
  /** Twice the visible width: half of the stroke is cut off afterwards. */
  doubledWidth: number
  join: StrokeJoin
  miterLimit: number
  extras: StrokeExtras
  ink: StrokeInk
}

/**
 * Open parts of a stroke that is seen only inside or only outside its outline, with round caps that lie wholly on the
 * visible side.
 */
export function strokeOneSidedRoundCaps(canvas: Canvas2D, parts: readonly StrokePart[], stroke: OneSidedStroke): void {
  if (!(stroke.doubledWidth > 0.01)) return
  for (const part of parts) {
    paintCap(canvas, part, true, stroke)
    paintBody(canvas, part, stroke)
    paintCap(canvas, part, false, stroke)
  }
}

function paintBody(canvas: Canvas2D, part: StrokePart, stroke: OneSidedStroke): void {
  const { doubledWidth, join, miterLimit, extras, ink } = stroke
  if (hasTaper(extras)) {
    canvas.fillStyle = ink.style
    fillTaperedStroke(canvas, part, doubledWidth, extras, 'butt', join, ink.colorAt)
  } else if (ink.colorAt) {
    strokeGradientAlongPath(canvas, part, doubledWidth, 'butt', join, ink.colorAt)
  } else {
    Object.assign(canvas, { strokeStyle: ink.style, lineWidth: doubledWidth, lineCap: 'butt', lineJoin: join })
    canvas.miterLimit = miterLimit
    strokePolylines(canvas, [part.points])
  }
}

function paintCap(canvas: Canvas2D, part: StrokePart, isStart: boolean, stroke: OneSidedStroke): void {
  const ordered = isStart ? part.points : part.points.toReversed()
  const tip = ordered[0]
  const next = tip && ordered.find(({ x, y }) => Math.hypot(x - tip.x, y - tip.y) >= 1e-6)
  if (!next) return
  const { doubledWidth, extras, ink } = stroke
  const visible = hasTaper(extras) ? taperedHalfWidth(part, isStart ? 0 : 1, doubledWidth, extras) : doubledWidth / 2
  if (!(visible > 0.01)) return
  const size = Math.hypot(next.x - tip.x, next.y - tip.y)
  const inwards = { x: (next.x - tip.x) / size, y: (next.y - tip.y) / size }
  const normal = { x: -inwards.y, y: inwards.x }
  const isInside = insideOf(canvas, stroke, tip, inwards, normal, visible)
  const side = isInside === (stroke.position === 'inside') ? 1 : -1
  const center = { x: tip.x + (normal.x * side * visible) / 2, y: tip.y + (normal.y * side * visible) / 2 }
  const color = ink.colorAt?.(isStart ? part.start : part.end)
  const overlap = pieOverlap(visible / 2)
  const outwards = Math.atan2(-inwards.y, -inwards.x)
  // A single colour is opaque here.
  const isOpaque = color ? color.a === 1 : typeof ink.style === 'string'
  replaceFill(canvas, color ? toCssRgba(color) : ink.style, isOpaque, () => {
    const half = Math.PI / 2 + overlap
    canvas.arc(center.x, center.y, visible / 2, outwards - half, outwards + half)
    canvas.closePath()
  })
}

/** Whether the normal's side of a line's end lies inside the outline, which is looked at farther and farther away. */
function insideOf(
  canvas: Canvas2D,
  { outline, fillRule }: OneSidedStroke,
  tip: Vec2,
  inwards: Vec2,
  normal: Vec2,
  visible: number,
): boolean {
  const farthest = Math.max(visible, 1)
  let step = Math.max(1e-4, Math.min(0.01 * visible, 0.05))
  canvas.save()
  canvas.resetTransform()
  try {
    for (let tries = 0; ; tries++) {
      const x = tip.x + inwards.x * step
      const y = tip.y + inwards.y * step
      const isInside = canvas.isPointInPath(outline, x + normal.x * step, y + normal.y * step, fillRule)
      const isOtherInside = canvas.isPointInPath(outline, x - normal.x * step, y - normal.y * step, fillRule)
      if (isInside !== isOtherInside || step >= farthest || tries >= 11) return isInside
      step = Math.min(2 * step, farthest)
    }
  } finally {
    canvas.restore()
  }
}
