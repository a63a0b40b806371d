import { createFlowGrid, sampleFlowGrid, type FlowGrid, type FlowSample } from './flow-grid.ts'

/** The motion between two frames, in pixels of the analysed size. */
export interface FlowMotion {
  motionWidth: number
  motionHeight: number
  forward: FlowGrid
  backward: FlowGrid
}

/** Fields have a point at every second pixel of the analysed size. */
export const FIELD_STEP = 2

export interface InterpolationFields {
  /** From each point to where its pixel lies in the left frame, with how sure that is. */
  a: FlowGrid
  /** The same in the right frame. */
  b: FlowGrid
  /** In pixels of the analysed size, from the left frame to the right. */
  velocity: FlowGrid | null
}

interface Trace extends FlowSample {
  x: number
  y: number
}

/** Where something starts that is at (x, y) after the given part of its way; `reliability` says how sure that is. */
function traceFlowSource(grid: FlowGrid, x: number, y: number, part: number, trace: Trace): void {
  trace.x = x
  trace.y = y
  for (let step = 0; step < 4; step++) {
    sampleFlowGrid(grid, trace.x, trace.y, trace)
    trace.x = x - part * trace.vx
    trace.y = y - part * trace.vy
  }
  sampleFlowGrid(grid, trace.x, trace.y, trace)
  const missX = trace.x + part * trace.vx - x
  const missY = trace.y + part * trace.vy - y
  trace.reliability /= 1 + missX * missX + missY * missY
}

export function interpolationFields(motion: FlowMotion, t: number, hasVelocity: boolean): InterpolationFields {
  const width = Math.ceil((motion.motionWidth - 1) / FIELD_STEP) + 1
  const height = Math.ceil((motion.motionHeight - 1) / FIELD_STEP) + 1
  const a = createFlowGrid(width, height)
  const b = createFlowGrid(width, height)
  const velocity = hasVelocity ? createFlowGrid(width, height) : null
  const left: Trace = { x: 0, y: 0, vx: 0, vy: 0, reliability: 0 }
  const right: Trace = { ...left }
  for (let row = 0, point = 0; row < height; row++) {
    for (let column = 0; column < width; column++, point++) {
      const x = column * FIELD_STEP
      const y = row * FIELD_STEP
      traceFlowSource(motion.forward, x, y, t, left)
      traceFlowSource(motion.backward, x, y, 1 - t, right)
      storeTrace(a, point, left, x, y)
      storeTrace(b, point, right, x, y)
      if (velocity) storeVelocity(velocity, point, left, right, t)
    }
  }
  return { a, b, velocity }
}

function storeTrace(field: FlowGrid, point: number, trace: Trace, x: number, y: number) {
  field.vx[point] = trace.x - x
  field.vy[point] = trace.y - y
  field.reliability[point] = trace.reliability
}

function storeVelocity(velocity: FlowGrid, point: number, left: Trace, right: Trace, t: number) {
  const fromLeft = (1 - t) * left.reliability
  const fromRight = t * right.reliability
  const total = fromLeft + fromRight
  if (total <= 0.01) return
  velocity.vx[point] = (left.vx * fromLeft - right.vx * fromRight) / total
  velocity.vy[point] = (left.vy * fromLeft - right.vy * fromRight) / total
}
