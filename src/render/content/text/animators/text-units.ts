/** The letters or words of a text, which animators move as wholes. */
export interface TextUnit {
  /** UTF-16 indexes; `end` isn't part of it. */
  start: number
  end: number
}

const MAX_CACHED_TEXTS = 64
const lettersOf = new Map<string, readonly TextUnit[]>()
let segmenter: Intl.Segmenter | null | undefined

function unitsMatching(text: string, pattern: RegExp): TextUnit[] {
  return Array.from(text.matchAll(pattern), (match) => ({ start: match.index, end: match.index + match[0].length }))
}

/** What white space parts, that of Japanese included, but not blanks that hold words together. */
export function wordUnits(text: string): TextUnit[] {
  return unitsMatching(text, /[\S\u00a0\u202f]+/g)
}

/** What a reader sees as one character each, emoji, marks and fractions included; white space is none. */
export function graphemeUnits(text: string): readonly TextUnit[] {
  let units = lettersOf.get(text)
  if (units) return units
  units = joinFractions(text, splitGraphemes(text)).filter(({ start }) => /\S/.test(text[start]!))
  if (lettersOf.size >= MAX_CACHED_TEXTS) lettersOf.delete(lettersOf.keys().next().value!)
  lettersOf.set(text, units)
  return units
}

function splitGraphemes(text: string): TextUnit[] {
  segmenter ??= typeof Intl.Segmenter === 'function' ? new Intl.Segmenter() : null
  if (!segmenter) return Array.from({ length: text.length }, (_, start) => ({ start, end: start + 1 }))
  return Array.from(segmenter.segment(text), ({ index, segment }) => ({ start: index, end: index + segment.length }))
}

/** Many fonts make one small sign of 1⁄2, whose digits can't be drawn alone. */
function joinFractions(text: string, units: TextUnit[]): TextUnit[] {
  // Most texts have none, and in thousands of digits they take long to look for.
  if (!text.includes('\u2044')) return units
  const fractions = unitsMatching(text, /\d+\u2044\d+/g)
  return units.flatMap((unit) => {
    const fraction = fractions.find(({ start, end }) => unit.start >= start && unit.start < end)
    if (!fraction) return unit
    return unit.start === fraction.start ? fraction : []
  })
}
