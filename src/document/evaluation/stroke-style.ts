import type { ShapeProps, StrokeCap, StrokeJoin, StrokePosition } from '../records/layer-types.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { evaluateProperty } from './evaluate-property.ts'
import { heldDiscreteValue } from './held-value.ts'

interface StrokeStyle {
  cap: StrokeCap
  join: StrokeJoin
  position: StrokePosition
  /** The fill is painted on top of the stroke. */
  fillOverStroke: boolean
}

/** Gaps up to here count as none, in pixels. */
const NO_GAP = 0.01

/**
 * How long the dashes of a stroke are at a time; 0 for a solid line. Dashes whose gap isn't set have one as long as
 * they are. A gap that keyframes open, though, begins closed.
 */
export function dashLengthAt({ dash, dashGap }: ShapeProps, t: number, context: EvaluationContext): number {
  const opens = dashGap.keyframes.some(({ value }) => value > NO_GAP)
  return opens && evaluateProperty(dashGap, t, context) <= NO_GAP ? 0 : evaluateProperty(dash, t, context)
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
