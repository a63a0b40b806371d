import { rulerTicks } from '../../ruler/ruler-ticks.ts'
import { type GraphViewState, scaleOf } from './graph-view.ts'
import { valueTicks, valueTickStep } from './value-ticks.ts'

const STRENGTH = 0.1

/** Lines that carry the marks of both rulers on over the plot. */
export function drawGrids(context: CanvasRenderingContext2D, state: GraphViewState): void {
  const { inputs, range, width, height } = state
  const { scrollLeft } = inputs
  const scale = scaleOf(state)
  context.globalAlpha = STRENGTH
  for (const { x } of rulerTicks({ ...inputs, visibleWidth: width }, { start: scrollLeft, end: scrollLeft + width })) {
    context.fillRect(Math.round(x - scrollLeft), 0, 1, height)
  }
  const step = valueTickStep(range.max - range.min, scale.pxPerValue)
  for (const value of valueTicks(range, step, scale.pxPerValue)) {
    context.fillRect(0, Math.round(scale.yOf(value)), width, 1)
  }
  context.globalAlpha = 1
}
