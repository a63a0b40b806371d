/** Seconds. Far more than moving a layer back and forth adds in rounding, and far less than any sample of sound. */
const ROUNDING = 1e-9

/**
 * Whether the time `t` is at or after a moment of the document. Moments that were moved by whole frames lie a rounding
 * error beside their frame, and must not begin or end a frame late.
 */
export function hasReached(t: number, moment: number): boolean {
  return moment <= t + ROUNDING
}
