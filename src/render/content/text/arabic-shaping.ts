import { ARABIC_FORMS, LAM_ALEF_FORMS } from './arabic-forms.ts'
import { canJoin, isTransparentMark, JOINER, JOINER_TEXT, LAM, mustShape, TATWEEL } from './character-classes.ts'

/** One shaped unit: the letters from `start` up to `end`, and the text that draws them. */
export interface ArabicCluster {
  start: number
  end: number
  /** A joined form with its marks, a ligature, another character as it is, or nothing for a joiner. */
  glyph: string
}

const MAX_CACHED_TEXTS = 4000
const shapedTexts = new Map<string, readonly ArabicCluster[] | null>()

/** The text in its joined forms, letter by letter; null when it has letters whose forms aren't known. */
export function shapeArabic(text: string): readonly ArabicCluster[] | null {
  const known = shapedTexts.get(text)
  if (known !== undefined) return known
  const clusters = shape(text)
  if (shapedTexts.size > MAX_CACHED_TEXTS) shapedTexts.clear()
  shapedTexts.set(text, clusters)
  return clusters
}

function shape(text: string): ArabicCluster[] | null {
  const clusters: ArabicCluster[] = []
  let index = 0
  while (index < text.length) {
    const code = text.charCodeAt(index)
    const last = clusters.at(-1)
    if (isTransparentMark(code) && last) {
      last.glyph += text[index]
      last.end = ++index
      continue
    }
    const cluster = shapeAt(text, index, code)
    if (!cluster) return null
    clusters.push(cluster)
    index = cluster.end
  }
  return clusters
}

function shapeAt(text: string, index: number, code: number): ArabicCluster | null {
  const asItIs = { start: index, end: index + 1, glyph: text[index]! }
  if (code === JOINER) return { ...asItIs, glyph: '' }
  if (code === TATWEEL) return asItIs
  const forms = ARABIC_FORMS.get(code)
  if (!forms) return mustShape(code) ? null : asItIs
  const isJoinedBefore = joinsForward(letterBeside(text, index, -1))
  if (code === LAM) {
    const ligature = lamAlef(text, index, isJoinedBefore)
    if (ligature) return ligature
  }
  const [isolated, final, initial, medial] = forms
  const isJoinedAfter = initial !== 0 && joinsBackward(letterBeside(text, index, 1))
  let form = isolated
  if (isJoinedBefore) form = (isJoinedAfter && medial) || final || isolated
  else if (isJoinedAfter) form = initial
  return { ...asItIs, glyph: String.fromCharCode(form) }
}

/** Lam and the alef after it are one glyph; marks between them move behind it. */
function lamAlef(text: string, index: number, isJoinedBefore: boolean): ArabicCluster | null {
  let alef = index + 1
  while (isTransparentMark(text.charCodeAt(alef))) alef++
  const forms = LAM_ALEF_FORMS.get(text.charCodeAt(alef))
  if (!forms) return null
  const marks = text.slice(index + 1, alef)
  return { start: index, end: alef + 1, glyph: String.fromCharCode(forms[isJoinedBefore ? 1 : 0]) + marks }
}

/** The nearest character in one direction that isn't a mark; NaN at the end of the text. */
function letterBeside(text: string, index: number, step: -1 | 1): number {
  let beside = index + step
  while (isTransparentMark(text.charCodeAt(beside))) beside += step
  return text.charCodeAt(beside)
}

function joinsForward(code: number): boolean {
  return code === TATWEEL || code === JOINER || (ARABIC_FORMS.get(code)?.[2] ?? 0) !== 0
}

function joinsBackward(code: number): boolean {
  return code === TATWEEL || code === JOINER || (ARABIC_FORMS.get(code)?.[1] ?? 0) !== 0
}

/** The letters from `a` up to `b`; joiners keep those at the cuts in the form that they have within the text. */
export function joinedSlice(text: string, a: number, b: number): string {
  if (b <= a) return ''
  const before = isCutJoined(text, a) ? JOINER_TEXT : ''
  const after = isCutJoined(text, b) ? JOINER_TEXT : ''
  return before + text.slice(a, b) + after
}

/** Whether letters that may be joined stand on both sides of the index. */
export function isCutJoined(text: string, index: number): boolean {
  return index > 0 && index < text.length && canJoin(text.charCodeAt(index - 1)) && canJoin(text.charCodeAt(index))
}
