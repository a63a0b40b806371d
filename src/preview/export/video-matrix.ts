/** How much of a color's brightness is its red and its blue; the rest is green. */
const SHARES = {
  bt709: [0.2126, 0.0722],
  'bt2020-ncl': [0.2627, 0.0593],
} as const

export type VideoMatrix = keyof typeof SHARES

export const videoMatrixOf = (primaries: string | null): VideoMatrix =>
  primaries === 'bt2020' ? 'bt2020-ncl' : 'bt709'

/** What red, green and blue from 0 to 1 add to the bytes of a plane, in video range. */
export type PlaneWeights = [red: number, green: number, blue: number]

/** Of the planes of brightness, blue and red. */
export function planeWeights(matrix: VideoMatrix): [PlaneWeights, PlaneWeights, PlaneWeights] {
  const [red, blue] = SHARES[matrix]
  const green = 1 - red - blue
  const tint = (own: number, shares: PlaneWeights) => shares.map((share) => (-112 * share) / (1 - own)) as PlaneWeights
  return [[219 * red, 219 * green, 219 * blue], tint(blue, [red, green, blue - 1]), tint(red, [red - 1, green, blue])]
}

/** The way back, to bytes: what the plane of blue adds to green and blue, and that of red to red and green. */
export function tintFactors(matrix: VideoMatrix): {
  blue: [green: number, blue: number]
  red: [red: number, green: number]
} {
  const [red, blue] = SHARES[matrix]
  const green = 1 - red - blue
  const [ofBlue, ofRed] = [blue, red].map((share) => (2 * (1 - share) * 255) / 224) as [number, number]
  return { blue: [(-ofBlue * blue) / green, ofBlue], red: [ofRed, (-ofRed * red) / green] }
}
