import { exactPathBounds } from '../../../document/paths/path-bounds.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { transformPath } from '../../state/layers/layer-paths.ts'

/** Of the height of a line's tallest letter: how far above and below it dots and accents may lie. */
const ACCENT_REACH = 0.3

/** The letters of a text line by line, each from left to right. `toText` makes the lines level. */
export function inReadingOrder<Letter extends { path: PathValue }>(
  letters: readonly Letter[],
  toText: Affine2D,
): Letter[] {
  const boxes = letters.flatMap((drawn) => {
    const bounds = exactPathBounds(transformPath(drawn.path, toText))
    return bounds ? { drawn, ...bounds, height: bounds.maxY - bounds.minY } : []
  })
  const lines: { top: number; bottom: number; letters: typeof boxes }[] = []
  for (const letter of boxes.toSorted((a, b) => b.height - a.height)) {
    const { minY, maxY, height } = letter
    const middle = (minY + maxY) / 2
    const line = lines.find(({ top, bottom }) => middle > top && middle < bottom)
    const reach = ACCENT_REACH * height
    if (line) line.letters.push(letter)
    else lines.push({ top: minY - reach, bottom: maxY + reach, letters: [letter] })
  }
  return lines
    .toSorted((a, b) => a.top - b.top)
    .flatMap((line) => line.letters.toSorted((a, b) => a.minX - b.minX).map(({ drawn }) => drawn))
}
