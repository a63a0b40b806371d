import type { CharTransform } from '../../../document/text/char-transform.ts'
import { hasAxisOffsets } from '../fonts/axis-values.ts'
import { caretBoundaryAfter } from './carets.ts'
import type { TextDrawing } from './draw-glyphs.ts'
import type { PlacedLine } from './placed-text.ts'

/** Characters below this opacity aren't drawn; differences below it don't show. */
export const LEAST_ALPHA = 0.001

/** Neighbours in a line that are drawn in one piece. */
export interface CharacterGroup {
  start: number
  end: number
  alpha: number
  transform: CharTransform | null
}

export function hasCharacterChanges({ geometry, transforms }: TextDrawing): boolean {
  return transforms !== null || geometry.input.charAlphas !== undefined
}

/** Cuts a range of the line where characters begin to differ, never within one. */
export function characterGroups(
  drawing: TextDrawing,
  placed: PlacedLine,
  start: number,
  end: number,
): CharacterGroup[] {
  const { line } = placed
  const { hasChangingWords } = drawing.geometry.input
  const groups: CharacterGroup[] = []
  for (let index = start; index < end;) {
    const next = Math.min(end, caretBoundaryAfter(line.text, index + 1))
    const alpha = alphaAt(drawing, line.start + index)
    const transform = transformAt(drawing, line.start + index)
    const last = groups.at(-1)
    const startsWord = hasChangingWords && line.text[index] !== ' ' && line.text[index - 1] === ' '
    if (last && !startsWord && Math.abs(last.alpha - alpha) < LEAST_ALPHA && movesWith(last.transform, transform))
      last.end = next
    else groups.push({ start: index, end: next, alpha, transform })
    index = next
  }
  return groups
}

function movesWith(a: CharTransform | null, b: CharTransform | null): boolean {
  if (!a || !b || a === b) return a === b
  return a.unit !== undefined && a.unit === b.unit
}

function alphaAt({ geometry }: TextDrawing, index: number): number {
  return Math.min(1, Math.max(0, geometry.input.charAlphas?.[index] ?? 1))
}

function transformAt({ transforms }: TextDrawing, index: number): CharTransform | null {
  const transform = transforms?.[index]
  return transform && changesAnything(transform) ? transform : null
}

function changesAnything({ pathTo, tx, ty, sx, sy, rot, blur, axisDelta, fillMix = 0 }: CharTransform): boolean {
  const isMoved = pathTo !== undefined || tx !== 0 || ty !== 0 || sx !== 1 || sy !== 1 || rot !== 0
  return isMoved || blur > 0 || fillMix > 0 || hasAxisOffsets(axisDelta)
}
