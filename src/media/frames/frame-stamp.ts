let last = 0

/**
 * A number for each frame that is shown, never given twice: readers hold frames longer than their decoder lives, and
 * tell by it whether they have the present one.
 */
export function nextFrameStamp(): number {
  return ++last
}
