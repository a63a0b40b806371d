import type { Vec2 } from '../../../document/records/value-types.ts'
import { clamp } from '../../../base/clamp.ts'
import { FIELD_ACCELERATION, FULL_WIND_SPREAD, type ResolvedForceField } from '../../../rigid-bodies/force-fields.ts'
import { RADIANS_PER_DEGREE } from '../../../rigid-bodies/layer-pose.ts'
import { toComp, toScreen, type ViewTransform } from './viewport-scene.ts'

// Lengths are screen pixels.

type Context = CanvasRenderingContext2D

const FIELD_ARROW_SPACING = 34
const LONGEST_ARROW = 0.78 * FIELD_ARROW_SPACING
const SHORTEST_ARROW = 3
/** Of the field's peak; what is weaker gets no arrow. */
const LEAST_SHOWN_SHARE = 0.02
/** Below this opacity a field fades. */
const FADING_OPACITY = 0.2

/** The direction is of unit length. */
function traceArrow(context: Context, from: Vec2, { x, y }: Vec2, length: number) {
  const tip = { x: from.x + x * length, y: from.y + y * length }
  const head = Math.min(4.5, 0.45 * length)
  context.moveTo(from.x, from.y)
  context.lineTo(tip.x, tip.y)
  for (const side of [0.55, -0.55]) {
    context.moveTo(tip.x, tip.y)
    context.lineTo(tip.x - head * (x + side * y), tip.y - head * (y - side * x))
  }
}

/** The grid lines through `origin` from which an arrow can reach into the composition, as far as that is in view. */
function gridLines(origin: number, start: number, size: number, viewSize: number): number[] {
  const first = Math.floor((Math.max(start, 0) - origin) / FIELD_ARROW_SPACING)
  const last = Math.floor((Math.min(start + size, viewSize + LONGEST_ARROW) - origin) / FIELD_ARROW_SPACING)
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, i) => origin + (first + i) * FIELD_ARROW_SPACING)
}

function strokeArrows(context: Context, view: ViewTransform, field: ResolvedForceField, time: number) {
  const origin = toScreen(view, field.origin)
  const least = LEAST_SHOWN_SHARE * Math.max(1e-6, FIELD_ACCELERATION * field.strength)
  const columns = gridLines(origin.x, view.x, view.width, view.area.width)
  context.beginPath()
  for (const y of gridLines(origin.y, view.y, view.height, view.area.height)) {
    for (const x of columns) {
      const { ax, ay } = field.sample(toComp(view, { x, y }), time)
      const size = Math.hypot(ax, ay)
      if (size < least) continue
      const length = clamp((size / FIELD_ACCELERATION) * LONGEST_ARROW, SHORTEST_ARROW, LONGEST_ARROW)
      traceArrow(context, { x, y }, { x: ax / size, y: ay / size }, length)
    }
  }
  context.stroke()
}

function strokeRing(context: Context, { x, y }: Vec2, radius: number) {
  if (radius <= 0.5) return
  context.beginPath()
  context.arc(x, y, radius, 0, 2 * Math.PI)
  context.stroke()
}

function strokeCone(context: Context, origin: Vec2, direction: number, spread: number, length: number) {
  context.beginPath()
  for (const edge of [direction - spread, direction + spread]) {
    const angle = edge * RADIANS_PER_DEGREE
    context.moveTo(origin.x, origin.y)
    context.lineTo(origin.x + Math.cos(angle) * length, origin.y + Math.sin(angle) * length)
  }
  context.stroke()
}

/** Three quarters of a turn from the top, which end beside the origin, heading up. */
function strokeSwirl(context: Context, origin: Vec2, radius: number, isClockwise: boolean) {
  if (radius <= 6) return
  context.beginPath()
  context.arc(origin.x, origin.y, radius, -Math.PI / 2, isClockwise ? Math.PI : -2 * Math.PI, !isClockwise)
  context.stroke()
  context.setLineDash([])
  context.beginPath()
  traceArrow(context, { x: origin.x + (isClockwise ? -radius : radius), y: origin.y }, { x: 0, y: -1 }, 7)
  context.stroke()
}

function strokeGuides(context: Context, view: ViewTransform, field: ResolvedForceField) {
  const { type, wind, vortex, magnet } = field.settings
  const origin = toScreen(view, field.origin)
  const radius = field.radius * view.scale
  context.setLineDash([4, 4])
  strokeRing(context, origin, radius)
  if (type === 'wind' && wind.spread < FULL_WIND_SPREAD)
    strokeCone(context, origin, wind.angle + field.rotation, wind.spread, radius || Math.hypot(view.width, view.height))
  if (type === 'vortex') strokeSwirl(context, origin, 0.34 * radius, vortex.spin >= 0)
  if (type === 'magnet') strokeRing(context, origin, magnet.core * view.scale)
  context.setLineDash([])
}

export function drawField(
  context: Context,
  view: ViewTransform,
  field: ResolvedForceField,
  { color, isSelected, time }: { color: string; isSelected: boolean; time: number },
) {
  const alpha = (isSelected ? 0.9 : 0.7) * Math.min(1, field.opacity / FADING_OPACITY)
  if (alpha <= 0) return
  context.strokeStyle = context.fillStyle = color
  if (field.settings.type !== 'none') {
    context.globalAlpha = 0.85 * alpha
    context.lineWidth = isSelected ? 1.4 : 1
    strokeArrows(context, view, field, time)
    context.globalAlpha = 0.75 * alpha
    context.lineWidth = 1
    strokeGuides(context, view, field)
  }
  const origin = toScreen(view, field.origin)
  context.globalAlpha = alpha
  context.lineWidth = isSelected ? 1.6 : 1
  strokeRing(context, origin, isSelected ? 8 : 7)
  context.beginPath()
  context.arc(origin.x, origin.y, isSelected ? 3.5 : 2.5, 0, 2 * Math.PI)
  context.fill()
}
