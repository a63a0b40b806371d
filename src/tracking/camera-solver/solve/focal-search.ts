/** Horizontal, in degrees. */
const FIELDS_OF_VIEW = [8, 12, 16, 20, 25, 30, 36, 43, 51, 60, 70, 82, 96, 112]
const FIRST_CHOICE = FIELDS_OF_VIEW.indexOf(30)
const GOLDEN_STEPS = 7
/**
 * The grid takes 14 calls, the first two probes 2 and the golden steps one each, so 23 in all, and
 * progress runs from 0 to 22/23.
 */
const TRIALS = FIELDS_OF_VIEW.length + 2 + GOLDEN_STEPS
const GOLDEN_RATIO = 0.61803398875

export function focalFromFov(width: number, degrees: number): number {
  return (0.5 * width) / Math.tan((degrees * Math.PI) / 360)
}

/** The focal length with the least error: the best of a grid, then golden section between its neighbours. */
export function searchFocalLength(
  width: number,
  errorOf: (focal: number) => number,
  onProgress: (fraction: number) => void,
): number {
  let done = 0
  const tryOut = (logFocal: number) => {
    onProgress(done++ / TRIALS)
    return { logFocal, error: errorOf(Math.exp(logFocal)) }
  }
  const grid = FIELDS_OF_VIEW.map((degrees) => tryOut(Math.log(focalFromFov(width, degrees))))
  // Another field of view must be strictly better to displace the 30 degree one.
  const index = grid.reduce((best, { error }, other) => (error < grid[best]!.error ? other : best), FIRST_CHOICE)
  const coarse = grid[index]!
  // A wider view has a shorter focal length, so the next grid entry is the lower bound. At either
  // end of the grid the best entry itself is the bound.
  let low = (grid[index + 1] ?? coarse).logFocal
  let high = (grid[index - 1] ?? coarse).logFocal
  let lower = tryOut(high - GOLDEN_RATIO * (high - low))
  let upper = tryOut(low + GOLDEN_RATIO * (high - low))
  // The golden ratio puts the surviving probe where the narrower bracket needs one, so a step
  // costs a single new trial.
  for (let step = 0; step < GOLDEN_STEPS; step++) {
    if (lower.error < upper.error) {
      high = upper.logFocal
      upper = lower
      lower = tryOut(high - GOLDEN_RATIO * (high - low))
    } else {
      low = lower.logFocal
      lower = upper
      upper = tryOut(low + GOLDEN_RATIO * (high - low))
    }
  }
  const fine = lower.error < upper.error ? lower : upper
  // With more than one dip in the error, the refined value can be worse than the grid's.
  return Math.exp((fine.error <= coarse.error ? fine : coarse).logFocal)
}
