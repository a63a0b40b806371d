import type { ShapeProps, StrokeCap, StrokeJoin, StrokePosition } from '../records/layer-types.ts'
import { heldDiscreteValue } from './held-value.ts'

interface StrokeStyle {
  cap: StrokeCap
  join: StrokeJoin
  position: StrokePosition
  /** The fill is painted on top of the stroke. */
  fillOverStroke: boolean
}

/** How the stroke of a shape, connector or hull is drawn at a time. */
export function strokeStyleAt(shape: ShapeProps, t: number): StrokeStyle {
  const cap = heldDiscreteValue(shape.strokeCap ?? 'round', t)
  return {
    cap,
    join: heldDiscreteValue(shape.strokeJoin ?? (cap === 'round' ? 'round' : 'miter'), t),
    position: heldDiscreteValue(shape.strokePosition ?? 'center', t),
    fillOverStroke: heldDiscreteValue(shape.fillOverStroke ?? false, t),
  }
}
