import type { LayerValues } from '../../../document/evaluation/frame-types.ts'
import { applyPathEffect, isPathEffect } from '../../../document/paths/path-effects.ts'
import { shapeOutline } from '../../../document/paths/shape-outlines.ts'
import { DEFAULT_STROKE_EXTRAS, hasStrokeExtras, type StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import type { ShapeKind, StrokeCap, StrokeJoin, StrokePosition } from '../../../document/records/layer-types.ts'
import type { Color, Paint, PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { isGradientPaint, shapePropsOf } from '../../../document/records/value-predicates.ts'
import type { LayerState } from './layer-job.ts'

/** The values of shapes, connectors and hulls that their picture depends on. */
export interface ShapeLook {
  kind: ShapeKind
  size: Vec2
  fill: Color
  stroke: Color
  strokeWidth: number
  cornerRadius: number
  points: number
  innerRadius: number
  /** Degrees. */
  phase: number
  path: PathValue | null
  fillPaint: Paint | undefined
  strokePaint: Paint | undefined
  cap: StrokeCap | undefined
  join: StrokeJoin | undefined
  /** Only when they change the stroke. */
  extras: StrokeExtras | undefined
  /** Only when it isn't centred. */
  strokePosition: StrokePosition | undefined
  fillOverStroke: boolean | undefined
}

const BLACK: Color = { r: 0, g: 0, b: 0, a: 1 }

export function readShapeLook(state: LayerState, comp: { width: number; height: number }): ShapeLook {
  const values = state.values as LayerValues & Partial<Record<string, unknown>>
  const number = (name: string, fallback: number) => (typeof values[name] === 'number' ? values[name] : fallback)
  const props = shapePropsOf(state.layer)
  const strokeWidth = number('strokeWidth', 0)
  const position = values['strokePosition'] as StrokePosition | undefined
  return {
    kind: (values['kind'] as ShapeKind | undefined) ?? 'path',
    size: (values['size'] as Vec2 | undefined) ?? { x: comp.width, y: comp.height },
    fill: (values['fill'] as Color | undefined) ?? BLACK,
    stroke: (values['stroke'] as Color | undefined) ?? BLACK,
    strokeWidth,
    cornerRadius: number('cornerRadius', 0),
    points: Math.round(number('points', 5)),
    innerRadius: number('innerRadius', 0.5),
    phase: number('phase', 0),
    path: (values['path'] as PathValue | undefined) ?? null,
    fillPaint: props?.fillPaint,
    strokePaint: props?.strokePaint,
    cap: values['strokeCap'] as StrokeCap | undefined,
    join: values['strokeJoin'] as StrokeJoin | undefined,
    extras: strokeWidth > 0.01 ? activeExtras(number, props?.strokePaint) : undefined,
    strokePosition: position === 'center' ? undefined : position,
    fillOverStroke: values['fillOverStroke'] === 1 || undefined,
  }
}

function activeExtras(
  number: (name: string, fallback: number) => number,
  strokePaint: Paint | undefined,
): StrokeExtras | undefined {
  const extras = { ...DEFAULT_STROKE_EXTRAS }
  for (const name of Object.keys(extras) as (keyof StrokeExtras)[]) extras[name] = number(name, extras[name])
  const movesGradient = strokePaint?.type === 'path' && extras.gradientOffset !== 0
  return hasStrokeExtras(extras) || movesGradient ? extras : undefined
}

/** The outline after the layer's path effects, or null for a primitive that nothing changes. */
export function effectivePath(state: LayerState, look: ShapeLook): PathValue | null {
  const effects = state.effects.filter(({ effectId }) => isPathEffect(effectId))
  if (look.kind !== 'path' && effects.length === 0) return null
  let path = shapeOutline(look)
  if (!path) return null
  for (const { effectId, params } of effects) path = applyPathEffect(path, effectId, params)
  return path
}

function isStrokeVisible({ strokeWidth, stroke, strokePaint }: ShapeLook): boolean {
  return strokeWidth > 0.01 && stroke.a > 0.001 && strokePaint?.type !== 'none'
}

/** Whether the shape needs more than plain colours over signed distances. */
export function needsPainting(look: ShapeLook): boolean {
  if (isGradientPaint(look.fillPaint) || isGradientPaint(look.strokePaint) || look.extras) return true
  const isPlainStroke = look.kind === 'ellipse' && !look.strokePosition && !look.fillOverStroke
  return isStrokeVisible(look) && !isPlainStroke
}
