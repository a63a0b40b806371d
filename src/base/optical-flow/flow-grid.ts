/** Motion in pixels for every cell of a picture. */
export interface FlowGrid {
  /** In cells. */
  width: number
  height: number
  vx: Float32Array
  vy: Float32Array
  /** From 0 to 1. */
  reliability: Float32Array
}

export interface FlowSample {
  vx: number
  vy: number
  reliability: number
}

export const BLOCK_SIZE = 8
export const BLOCK_CENTER = 3.5

export function createFlowGrid(width: number, height: number): FlowGrid {
  const cells = width * height
  return {
    width,
    height,
    vx: new Float32Array(cells),
    vy: new Float32Array(cells),
    reliability: new Float32Array(cells).fill(1),
  }
}

/** The motion at a pixel, smoothed between the cells around it. Writes into `sample`, as this runs for every point. */
export function sampleFlowGrid(
  { width, height, vx, vy, reliability }: FlowGrid,
  x: number,
  y: number,
  sample: FlowSample,
  cellSize = BLOCK_SIZE,
  offset = BLOCK_CENTER,
): void {
  const column = Math.min(width - 1, Math.max(0, (x - offset) / cellSize))
  const row = Math.min(height - 1, Math.max(0, (y - offset) / cellSize))
  const left = Math.floor(column)
  const top = Math.floor(row)
  const fx = column - left
  const fy = row - top
  const a = top * width + left
  const b = left + 1 < width ? a + 1 : a
  const below = top + 1 < height ? width : 0
  const wa = (1 - fx) * (1 - fy)
  const wb = fx * (1 - fy)
  const wc = (1 - fx) * fy
  const wd = fx * fy
  const c = a + below
  const d = b + below
  sample.vx = vx[a]! * wa + vx[b]! * wb + vx[c]! * wc + vx[d]! * wd
  sample.vy = vy[a]! * wa + vy[b]! * wb + vy[c]! * wc + vy[d]! * wd
  sample.reliability = reliability[a]! * wa + reliability[b]! * wb + reliability[c]! * wc + reliability[d]! * wd
}
