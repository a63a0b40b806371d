export const MARKER_WIDTH = 9
const RADIUS = 0.15 * MARKER_WIDTH
/** Where the sides of the shield begin to meet, as a share of its height. */
const SHOULDER = 0.58

/** A shield whose point stands on the time; for a range, its halves at both ends, `length` pixels apart. */
export function markerGlyphPath(height: number, length: number | null): string {
  const middle = MARKER_WIDTH / 2
  const shoulder = SHOULDER * height
  const left = `L0 ${shoulder}V${RADIUS}Q0 0 ${RADIUS} 0`
  const right = (x: number) => `H${x - RADIUS}Q${x} 0 ${x} ${RADIUS}V${shoulder}`
  if (length === null) return `M${RADIUS} 0${right(MARKER_WIDTH)}L${middle} ${height}${left}Z`
  const end = middle + length
  return `M${middle} 0V${height}${left}Z M${end} 0${right(end + middle)}L${end} ${height}Z`
}
