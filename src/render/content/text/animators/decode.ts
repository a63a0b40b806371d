import { DECODE_CHARSETS, textHash } from '../../../effects/catalogue/text-scrambling.ts'
import { caretBoundaryAfter } from '../carets.ts'
import type { TextLayoutInput } from '../text-types.ts'
import type { AnimatorParams } from './animator-params.ts'

/** Reveals the text behind a band of scrambled characters. */
export function applyDecode(input: TextLayoutInput, params: AnimatorParams, time: number): void {
  const { content } = input
  const band = Math.max(0, params.whole('offset', 6))
  const front = (params.number('completion', 100) / 100) * (content.length + band)
  // The time of a frame can fall just short of its tick, which would then be shown twice.
  const tick = Math.floor(params.number('changes', time * Math.max(0, params.number('rate', 15))) + 1e-6)
  const { characters } = DECODE_CHARSETS[params.whole('charset', 0)] ?? DECODE_CHARSETS[0]!
  const scrambled = (index: number) =>
    characters[Math.floor(textHash(13.7 * index + 911.3 * tick) * characters.length)]!

  let decoded = ''
  /** For each unit of the old text where it is in the new one. */
  const places: number[] = []
  for (let start = 0, end = 0; start < content.length; start = end) {
    end = caretBoundaryAfter(content, start + 1)
    if (end - 1 >= front) break
    const character = content.slice(start, end)
    const isPlain = end - 1 <= front - band || character === ' ' || character === '\n'
    places.push(...Array<number>(end - start).fill(decoded.length))
    decoded += isPlain ? character : scrambled(start)
  }
  const whole = input.wholeContent ?? content
  const isShorter = decoded.length !== places.length
  if (isShorter) moveStyles(input, places, decoded.length)
  if (decoded !== whole) input.wholeContent = isShorter ? decoded + whole.slice(places.length) : whole
  input.content = decoded
}

/** An emoji takes several units, what it is scrambled to only one: all that belongs to later units moves along. */
function moveStyles(input: TextLayoutInput, places: readonly number[], length: number): void {
  const placeOf = (index: number) => places[index] ?? length + index - places.length
  input.styleRuns &&= input.styleRuns.map((run) => ({ ...run, start: placeOf(run.start), end: placeOf(run.end) }))
  const moveList = <Item>(items: readonly Item[]) => {
    const moved: Item[] = []
    places.forEach((place, index) => (moved[place] ??= items[index]!))
    return moved
  }
  if (input.charTransforms) input.charTransforms = moveList(input.charTransforms)
  if (input.charAlphas) input.charAlphas = moveList(input.charAlphas)
}
