import type { ShapeProps, StrokeCap, StrokeJoin, StrokePosition } from '../records/layer-types.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { heldDiscreteValue } from './held-value.ts'

interface StrokeStyle {
  cap: StrokeCap
  join: StrokeJoin
  position: StrokePosition
  /** The fill is painted on top of the stroke. */
  fillOverStroke: boolean
}

/** How the stroke of a shape, connector or hull is drawn at a time. */
export function strokeStyleAt(shape: ShapeProps, t: number, context: EvaluationContext): StrokeStyle {
  const cap = heldDiscreteValue(shape.strokeCap ?? 'round', t, context)
  return {
    cap,
    join: heldDiscreteValue(shape.strokeJoin ?? (cap === 'round' ? 'round' : 'miter'), t, context),
    position: heldDiscreteValue(shape.strokePosition ?? 'center', t, context),
    fillOverStroke: heldDiscreteValue(shape.fillOverStroke ?? false, t, context),
  }
}
