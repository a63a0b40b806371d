import { directionOf } from './character-classes.ts'
import type { TextCanvas } from './text-types.ts'

// Some fonts kern letters with the blanks beside them, and the canvas follows them in the text that it is given at once.
// Lines are set without that: they would break elsewhere than they always have.

/** A text in the pieces that are measured and drawn by themselves. */
export function wordsAndBlanks(text: string): readonly string[] {
  return text.match(/[ \t]+|[^ \t]+/g) ?? []
}

/** Words in one line of the canvas. */
export interface PlacedWords {
  words: readonly { text: string; x: number }[]
  y: number
}

/** Letters that run against the line are put in order by the canvas, which has to see all of them for that. */
function runsOneWay(text: string, direction: CanvasDirection): boolean {
  return Array.from(text, (character) => directionOf(character.codePointAt(0)!)).every(
    (own) => !own || own === direction,
  )
}

/** Where the canvas has to draw a text so that it is as wide as it was measured: in one go wherever it can. */
export function placeWords(canvas: TextCanvas, text: string, x: number, y: number): PlacedWords {
  const parts = wordsAndBlanks(text)
  const widthOf = (part: string) => canvas.measureText(part).width
  const widths = parts.length > 1 ? parts.map(widthOf) : []
  const width = widths.reduce((sum, each) => sum + each, 0)
  const isWhole = parts.length < 2 || Math.abs(widthOf(text) - width) < 0.01 || !runsOneWay(text, canvas.direction)
  if (isWhole) return { words: [{ text, x }], y }
  let before = 0
  const words = parts.map((part, index) => {
    const start = before
    before += widths[index]!
    return { text: part, x: canvas.direction === 'rtl' ? x + width - before : x + start }
  })
  return { words: words.filter(({ text: word }) => word.trim() !== ''), y }
}
