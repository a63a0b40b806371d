/** An angle as whole turns, which carry its sign, and the degrees that are left, 0 to below 360. */
interface Revolutions {
  /** Minus zero for small negative angles. */
  revs: number
  degrees: number
}

const isNegative = (value: number) => value < 0 || Object.is(value, -0)

export function zeroWithSignOf(value: number): number {
  return isNegative(value) ? -0 : 0
}

export function splitRevolutions(angle: number): Revolutions {
  let turns = Math.floor(Math.abs(angle) / 360)
  let degrees = Number((Math.abs(angle) - 360 * turns).toPrecision(12))
  if (degrees >= 360) {
    turns++
    degrees = 0
  }
  return { revs: isNegative(angle) ? -turns : turns, degrees }
}

export function joinRevolutions({ revs, degrees }: Revolutions): number {
  return (isNegative(revs) ? -1 : 1) * (360 * Math.abs(revs) + degrees)
}

/** Keeps the sign of minus zero visible. */
export function formatSignedInteger(value: number): string {
  const rounded = Math.round(value)
  return Object.is(rounded, -0) ? '-0' : String(rounded)
}

/** The angle as it is read out: −725 is "-2x5". */
export function spokenRevolutions(angle: number): string {
  const turns = Math.floor(Math.abs(angle) / 360)
  const degrees = Math.round(Math.abs(angle) - 360 * turns)
  return `${angle < 0 ? '-' : ''}${degrees === 360 ? `${turns + 1}x0` : `${turns}x${degrees}`}`
}
