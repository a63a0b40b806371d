import type { Bounds } from '../../../document/geometry/bounds.ts'

/** A buffer that reaches beyond the frame. */
export interface PadGeometry {
  /** Where the frame begins in it. */
  left: number
  top: number
  width: number
  height: number
}

/** In frames; what lies further out is given up. */
const MAX_FRAMES = 4

/**
 * GPUs compare neighbours by pairs of pixels, and glows are made of ever smaller pictures: whatever the room, the same
 * pixels are to go together.
 */
const STEP = 16

/** The buffer that holds the frame, of the given size, and as much as possible of an area round it. */
export function padGeometry(
  area: Bounds,
  { width, height }: { width: number; height: number },
  maxSide: number,
): PadGeometry {
  const x = padSide(-area.minX, area.maxX - width, width, maxSide)
  const y = padSide(-area.minY, area.maxY - height, height, maxSide)
  return { left: x.before, top: y.before, width: x.size, height: y.size }
}

function padSide(before: number, after: number, size: number, maxSide: number): { before: number; size: number } {
  const room = Math.max(0, Math.min(maxSide, MAX_FRAMES * size) - size)
  const wanted = [before, after].map((pad) => (Number.isNaN(pad) ? 0 : Math.max(0, Math.min(pad, 1e6))))
  const total = wanted[0]! + wanted[1]!
  if (total === 0) return { before: 0, size }
  const [first, second] = wanted.map((pad) => STEP * Math.ceil((total > room ? (pad * room) / total : pad) / STEP))
  const extra = Math.min(room, steppedUp(first! + second!))
  return { before: Math.min(first!, extra), size: size + extra }
}

/** The next of few sizes, so that an animated effect doesn't need new buffers in every frame. */
export function steppedUp(pixels: number): number {
  const step = Math.max(32, 2 ** (Math.floor(Math.log2(pixels)) - 1))
  return Math.ceil(pixels / step) * step
}
