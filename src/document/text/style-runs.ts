import type { CharacterStyle, StyleRun } from '../records/layer-types.ts'

/** Every member of a style, in the order in which styles are compared. */
export const STYLE_RUN_KEYS = [
  'bold',
  'italic',
  'underline',
  'fontFamily',
  'fontWeight',
  'fontAxes',
  'fontSize',
  'fill',
  'fillPaint',
  'strokeColor',
  'strokeWidth',
  'strokePaint',
  'strokePosition',
  'charWidth',
  'leading',
  'tracking',
  'caps',
  'script',
  'direction',
] as const satisfies (keyof CharacterStyle)[]
type StyleKey = (typeof STYLE_RUN_KEYS)[number]

/** Null takes a member away; what is absent stays. */
export type StylePatch = { [Key in StyleKey]?: CharacterStyle[Key] | null }

type Runs = readonly StyleRun[] | undefined

function isSet(value: unknown): boolean {
  return value !== undefined && value !== null
}

function copyStyle(from: StylePatch, to: CharacterStyle): void {
  for (const key of STYLE_RUN_KEYS) if (isSet(from[key])) Object.assign(to, { [key]: from[key] })
}

/** What the runs set for one character; later runs win. */
export function styleAtIndex(runs: Runs, index: number): CharacterStyle {
  const style: CharacterStyle = {}
  for (const run of runs ?? []) if (run.start <= index && index < run.end) copyStyle(run, style)
  return style
}

export function fontFamilyAt(baseFamily: string, runs: Runs, index: number): string {
  const run = runs?.findLast(({ start, end, fontFamily }) => start <= index && index < end && fontFamily)
  return run?.fontFamily ?? baseFamily
}

/** Where the style can change within a range, its start first. */
function styleBoundaries(runs: Runs, start: number, end: number): number[] {
  const inside = (runs ?? []).flatMap((run) => [run.start, run.end]).filter((at) => at > start && at < end)
  return [...new Set([start, ...inside])].sort((a, b) => a - b)
}

/** What the runs set within a range, once for each stretch of one style. */
export function stylesInRange(runs: Runs, start: number, end: number): CharacterStyle[] {
  return end > start ? styleBoundaries(runs, start, end).map((at) => styleAtIndex(runs, at)) : []
}

/** Whether every character of the range has the style, such as "bold". */
export function runHasStyle(runs: Runs, start: number, end: number, key: StyleKey): boolean {
  return end > start && styleBoundaries(runs, start, end).every((at) => Boolean(styleAtIndex(runs, at)[key]))
}

/** The value that all characters of the range share: null when none has one, undefined when they differ. */
export function uniformRunStyle<Key extends StyleKey>(
  runs: Runs,
  start: number,
  end: number,
  key: Key,
): CharacterStyle[Key] | null | undefined {
  if (end <= start) return null
  const value = styleAtIndex(runs, start)[key] ?? null
  const text = JSON.stringify(value)
  const isShared = styleBoundaries(runs, start, end).every(
    (at) => JSON.stringify(styleAtIndex(runs, at)[key] ?? null) === text,
  )
  return isShared ? value : undefined
}

function styleSignature(style: CharacterStyle): string {
  return JSON.stringify(STYLE_RUN_KEYS.map((key) => style[key] ?? null))
}

/** In order, without runs that style nothing; neighbours of the same style become one. */
export function normalizeStyleRuns(runs: Runs): StyleRun[] {
  const styled = (runs ?? []).filter((run) => run.end > run.start && STYLE_RUN_KEYS.some((key) => isSet(run[key])))
  const normalized: (StyleRun & { end: number })[] = []
  let lastSignature = ''
  for (const run of styled.sort((a, b) => a.start - b.start)) {
    const signature = styleSignature(run)
    const last = normalized.at(-1)
    if (last && last.end >= run.start && signature === lastSignature) last.end = Math.max(last.end, run.end)
    else normalized.push({ ...run })
    lastSignature = signature
  }
  return normalized
}

/** Styles a range. The runs that come out never overlap. */
export function applyRunStyle(runs: Runs, start: number, end: number, patch: StylePatch): StyleRun[] {
  if (end <= start) return normalizeStyleRuns(runs)
  const length = Math.max(end, ...(runs ?? []).map((run) => run.end))
  const edges = styleBoundaries([...(runs ?? []), { start, end }], 0, length)
  const flat = edges.map((from, i): StyleRun => {
    const style = styleAtIndex(runs, from)
    if (from >= start && from < end) {
      for (const key of STYLE_RUN_KEYS) if (patch[key] === null) delete style[key]
      copyStyle(patch, style)
    }
    return { start: from, end: edges[i + 1] ?? length, ...style }
  })
  return normalizeStyleRuns(flat)
}

/** Takes a style away where the whole range has it, and gives it to the whole range otherwise. */
export function toggleRunStyle(
  runs: Runs,
  start: number,
  end: number,
  key: 'bold' | 'italic' | 'underline',
): StyleRun[] {
  return applyRunStyle(runs, start, end, { [key]: runHasStyle(runs, start, end, key) ? null : true })
}

export function fontFamiliesUsed(baseFamily: string, runs: Runs): string[] {
  const families = [baseFamily, ...(runs ?? []).map(({ fontFamily }) => fontFamily)]
  return [...new Set(families.filter((family): family is string => Boolean(family)))]
}

/** The families in the order in which they appear in a text of the given length. */
export function fontFamiliesAtBoundaries(baseFamily: string, runs: Runs, length: number): string[] {
  if (length <= 0) return baseFamily ? [baseFamily] : []
  const ofFamily = runs?.filter(({ fontFamily }) => fontFamily !== undefined)
  const families = styleBoundaries(ofFamily, 0, length).map((at) => fontFamilyAt(baseFamily, runs, at))
  return [...new Set(families.filter(Boolean))]
}

export interface TextEdit {
  at: number
  removed: number
  inserted: number
}

/** Whether a character of two code units, such as an emoji, is parted there. */
const partsCharacter = (text: string, index: number) => (text.codePointAt(index - 1) ?? 0) > 0xffff

/** The one change that makes a text out of another. */
export function diffText(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length)
  let at = 0
  while (at < shorter && before[at] === after[at]) at++
  if (partsCharacter(before, at) || partsCharacter(after, at)) at--
  let tail = 0
  while (tail < shorter - at && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  if (partsCharacter(before, before.length - tail) || partsCharacter(after, after.length - tail)) tail--
  return { at, removed: before.length - at - tail, inserted: after.length - at - tail }
}

const withoutNumbers = (text: string) => text.replaceAll(/\d+/g, '0')

/**
 * The runs of a text that says the same with other numbers, such as new prices; null for other texts. Numbers are
 * matched from the right, where the raised cents of a price stand.
 */
export function shiftRunsForNumbers(runs: Runs, before: string, after: string): StyleRun[] | null {
  if (withoutNumbers(before) !== withoutNumbers(after)) return null
  const numbers = after.match(/\d+/g) ?? []
  const places: number[] = []
  let [count, place] = [0, 0]
  for (const part of before.match(/\d+|\D+/g) ?? []) {
    const length = /\d/.test(part) ? numbers[count++]!.length : part.length
    for (let i = 0; i < part.length; i++) places.push(place + (i && Math.max(0, length - part.length + i)))
    place += length
  }
  places.push(place)
  const placeOf = (index: number) => places[Math.min(index, before.length)]!
  return normalizeStyleRuns(runs?.map((run) => ({ ...run, start: placeOf(run.start), end: placeOf(run.end) })))
}

/** Moves the runs along with a change of the text. What is typed at the end of a run continues its style. */
export function shiftRunsForEdit(runs: Runs, at: number, removed: number, inserted: number): StyleRun[] {
  const cut = at + removed
  const shifted = (runs ?? []).map((run): StyleRun => {
    const { start, end } = run
    if (removed === 0 && end === at && start < at) return { ...run, end: end + inserted }
    if (end <= at) return run
    if (start >= cut) return { ...run, start: start + inserted - removed, end: end + inserted - removed }
    // The run reaches into what is replaced: what begins before it takes in the new text, the rest comes after it.
    const newStart = start < at ? start : at + inserted
    return { ...run, start: newStart, end: at + inserted + Math.max(0, end - cut) }
  })
  return normalizeStyleRuns(shifted)
}
