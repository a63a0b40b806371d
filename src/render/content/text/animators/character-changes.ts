import type { Color, Vec2 } from '../../../../document/records/value-types.ts'
import type { CharTransform, WordMotion } from '../../../../document/text/char-transform.ts'
import { hasAxisOffsets } from '../../fonts/axis-values.ts'
import type { TextLayoutInput } from '../text-types.ts'
import type { TextUnit } from './text-units.ts'
import { clamp01 } from '../../../../document/color/color-conversions.ts'

const BLACK = { r: 0, g: 0, b: 0, a: 1 }

/** Makes every character of the unit as much more transparent. */
export function fadeUnit(input: TextLayoutInput, { start, end }: TextUnit, factor: number): void {
  const alphas = (input.charAlphas ??= Array<number>(input.content.length).fill(1))
  for (let index = start; index < end; index++) alphas[index] = (alphas[index] ?? 1) * factor
}

/** Moves every character of the unit, in addition to what other animators do. */
export function moveUnit(input: TextLayoutInput, { start, end }: TextUnit, transform: CharTransform): void {
  const transforms = (input.charTransforms ??= Array<null>(input.content.length).fill(null))
  // Characters that were moved alike stay alike: they keep sharing one record.
  const combined = new Map<CharTransform, CharTransform>()
  for (let index = start; index < end; index++) {
    const before = transforms[index]
    if (!before) {
      transforms[index] = transform
      continue
    }
    let both = combined.get(before)
    if (!both) combined.set(before, (both = combineCharTransform(before, transform)))
    transforms[index] = both
  }
}

/** The motion of one letter or word, which is drawn in one piece and turns and grows about its middle. */
export function asUnit(transform: CharTransform, kind: 'letter' | 'word', { start, end }: TextUnit, index: number) {
  if (kind === 'letter') return end - start > 1 ? { ...transform, unit: index } : transform
  const { sx, sy, rot } = transform
  return { ...transform, unit: index, word: { index, sx, sy, rot } }
}

export function isNeutral({ tx, ty, sx, sy, rot, blur, axisDelta, fillMix = 0 }: CharTransform): boolean {
  const isInPlace = tx === 0 && ty === 0 && sx === 1 && sy === 1 && rot === 0
  return isInPlace && blur === 0 && fillMix <= 0 && !hasAxisOffsets(axisDelta)
}

function combineCharTransform(a: CharTransform, b: CharTransform): CharTransform {
  const combined: CharTransform = {
    tx: a.tx + b.tx,
    ty: a.ty + b.ty,
    sx: a.sx * b.sx,
    sy: a.sy * b.sy,
    rot: a.rot + b.rot,
    blur: a.blur + b.blur,
    ...mixedFills(a, b),
  }
  const axisDelta = addedOffsets(a.axisDelta, b.axisDelta)
  if (axisDelta) combined.axisDelta = axisDelta
  if (a.unit !== undefined && a.unit === b.unit) combined.unit = a.unit
  const word = a.word && b.word ? combinedWords(a.word, b.word) : (a.word ?? b.word)
  if (word) combined.word = word
  return combined
}

function combinedWords(a: WordMotion, b: WordMotion): WordMotion {
  return { index: b.index, sx: a.sx * b.sx, sy: a.sy * b.sy, rot: a.rot + b.rot }
}

function addedOffsets(a: CharTransform['axisDelta'], b: CharTransform['axisDelta']) {
  if (!a || !b) return a ?? b
  const tags = new Set([...Object.keys(a), ...Object.keys(b)])
  return Object.fromEntries([...tags].map((tag) => [tag, (a[tag] ?? 0) + (b[tag] ?? 0)]))
}

/** The second colour is laid over the first. */
function mixedFills(a: CharTransform, b: CharTransform): Pick<CharTransform, 'fill' | 'fillMix'> {
  const below = clamp01(a.fillMix ?? 0)
  const above = clamp01(b.fillMix ?? 0)
  const fillMix = 1 - (1 - below) * (1 - above)
  if (fillMix <= 1e-6) return {}
  const first = a.fill ?? b.fill ?? BLACK
  const second = b.fill ?? first
  const channel = (key: keyof Color) => (first[key] * below * (1 - above) + second[key] * above) / fillMix
  return { fill: { r: channel('r'), g: channel('g'), b: channel('b'), a: channel('a') }, fillMix }
}

/**
 * The line below a blank comes, goes and moves with the letter or word before it; at the start of a line, with the one
 * after it. Blanks have no motion of their own.
 */
export function moveUnderlines(input: TextLayoutInput): void {
  const { content, styleRuns, charAlphas, charTransforms } = input
  if (!charAlphas && !charTransforms) return
  const underlined = styleRuns?.filter(({ underline }) => underline) ?? []
  if (underlined.length === 0) return
  for (const { index: start, 0: blanks } of content.matchAll(/[^\S\n]+/g)) {
    const end = start + blanks.length
    const isFirst = start === 0 || content[start - 1] === '\n'
    const neighbour = isFirst ? end : start - 1
    if (neighbour >= content.length) continue
    for (let index = start; index < end; index++) {
      if (!underlined.some((run) => run.start <= index && index < run.end)) continue
      if (charAlphas) charAlphas[index] = charAlphas[neighbour]!
      if (charTransforms) charTransforms[index] = charTransforms[neighbour]!
    }
  }
}

/** Keeps room round the text for characters that move out of it. */
export function addBleed(input: TextLayoutInput, { x, y }: Vec2): void {
  const before = input.charXformBleed ?? { x: 0, y: 0 }
  input.charXformBleed = { x: before.x + Math.max(0, x), y: before.y + Math.max(0, y) }
}
