/** The letters or words of a text, which animators move as wholes. */
export interface TextUnit {
  /** UTF-16 indexes; `end` isn't part of it. */
  start: number
  end: number
}

const MAX_CACHED_TEXTS = 64
const lettersOf = new Map<string, readonly TextUnit[]>()
let segmenter: Intl.Segmenter | null | undefined

/** What white space parts, that of Japanese included, but not blanks that hold words together. */
export function wordUnits(text: string): TextUnit[] {
  return Array.from(text.matchAll(/[\S\u00a0\u202f]+/g), (match) => ({
    start: match.index,
    end: match.index + match[0].length,
  }))
}

/** What a reader sees as one character each, emoji and marks included; white space is none. */
export function graphemeUnits(text: string): readonly TextUnit[] {
  let units = lettersOf.get(text)
  if (units) return units
  units = splitGraphemes(text).filter(({ start }) => /\S/.test(text[start]!))
  if (lettersOf.size >= MAX_CACHED_TEXTS) lettersOf.delete(lettersOf.keys().next().value!)
  lettersOf.set(text, units)
  return units
}

function splitGraphemes(text: string): TextUnit[] {
  segmenter ??= typeof Intl.Segmenter === 'function' ? new Intl.Segmenter() : null
  if (!segmenter) return Array.from({ length: text.length }, (_, start) => ({ start, end: start + 1 }))
  return Array.from(segmenter.segment(text), ({ index, segment }) => ({ start: index, end: index + segment.length }))
}
