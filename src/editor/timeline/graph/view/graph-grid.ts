import { clamp } from '../../../../base/clamp.ts'
import { type GraphViewState, scaleOf } from './graph-view.ts'

const STRENGTH = 0.15
/** Pixels between lines: up to the first they are unseen, from the second on they have their full strength. */
const [UNSEEN, CLEAR] = [8, 128]

interface Grid {
  /** Pixels of one frame, or of the value 1. */
  unit: number
  origin: number
  start: number
  end: number
}

/** Lines at all powers of two of the unit, of which the finer ones fade in as they move apart. */
function drawGrid(
  context: CanvasRenderingContext2D,
  { unit, origin, start, end }: Grid,
  leastLevel: number,
  drawLine: (at: number) => void,
): void {
  const coarsest = Math.max(leastLevel, Math.ceil(Math.log2(CLEAR / unit)))
  for (let level = Math.max(leastLevel, Math.ceil(Math.log2(UNSEEN / unit))); level <= coarsest; level++) {
    const gap = unit * 2 ** level
    const share = clamp(Math.log2(gap / UNSEEN) / Math.log2(CLEAR / UNSEEN), 0, 1)
    context.globalAlpha = STRENGTH * share * share * (3 - 2 * share)
    // Every other line of a finer level is one of a coarser level already.
    const [first, step] = level === coarsest ? [0, gap] : [gap, 2 * gap]
    const before = Math.ceil((start - origin - first) / step)
    for (let at = origin + first + before * step; at <= end; at += step) drawLine(Math.round(at))
  }
  context.globalAlpha = 1
}

/** The grids of frames and of values. */
export function drawGrids(context: CanvasRenderingContext2D, state: GraphViewState): void {
  const { inputs, width, height } = state
  const scale = scaleOf(state)
  const origin = scale.xOf(0)
  const frames = {
    unit: scale.pxPerSec / Math.max(1, inputs.fps),
    origin,
    start: Math.max(0, origin),
    end: Math.min(width, scale.xOf(inputs.duration)),
  }
  drawGrid(context, frames, 0, (x) => context.fillRect(x, 0, 1, height))
  const values = { unit: scale.pxPerValue, origin: scale.yOf(0), start: 0, end: height }
  drawGrid(context, values, -Infinity, (y) => context.fillRect(0, y, width, 1))
}
