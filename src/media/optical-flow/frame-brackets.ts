import { lastIndexAtOrBefore } from '../../base/ascending-values.ts'

/** Times closer than this are the same frame. */
const EPSILON = 1e-6

/** The source frames round a time, and how far between them it lies. */
export interface FrameBracket {
  left: number
  right: number
  fraction: number
}

/**
 * `times` ascend. With motion blur a time on the last frame lies between the two last ones, as there has to be some
 * motion to blur by. Null when there is nothing to go by.
 */
export function bracketFrameTimes(times: readonly number[], t: number, hasBlur: boolean): FrameBracket | null {
  if (times.length === 0 || !Number.isFinite(t)) return null
  const at = lastIndexAtOrBefore(times, t + EPSILON)
  const near = times[at]!
  const isOnFrame = Math.abs(t - near) <= EPSILON
  const isLast = at === times.length - 1
  if (hasBlur && isOnFrame && isLast) {
    const before = times.findLast((time) => time < near - EPSILON)
    if (before !== undefined) return { left: before, right: near, fraction: 1 }
  }
  const held = { left: near, right: near, fraction: 0 }
  if ((isOnFrame && !hasBlur) || t < near - EPSILON || isLast) return held
  let next = at + 1
  while (next < times.length && times[next]! <= near + EPSILON) next++
  const right = times[next]
  if (right === undefined) return held
  return { left: near, right, fraction: Math.min(1, Math.max(0, (t - near) / (right - near))) }
}

/** Whether the film cuts between two frames (packed red, green and blue): nothing may be interpolated there. */
export function isHardCut(left: Uint8Array, right: Uint8Array, width: number, height: number): boolean {
  if (left.length !== width * height * 3 || right.length !== left.length) throw new Error('Invalid scene-cut pixels')
  const stepX = Math.max(1, Math.floor(width / 32))
  const stepY = Math.max(1, Math.floor(height / 32))
  let points = 0
  let sum = 0
  let different = 0
  for (let y = 0; y < height; y += stepY) {
    for (let x = 0; x < width; x += stepX) {
      const at = (y * width + x) * 3
      const difference =
        (Math.abs(left[at]! - right[at]!) +
          Math.abs(left[at + 1]! - right[at + 1]!) +
          Math.abs(left[at + 2]! - right[at + 2]!)) /
        765
      points++
      sum += difference
      if (difference > 0.3) different++
    }
  }
  return sum / points > 0.42 && different / points > 0.8
}
