import { directionOf, isCombiningMark, isDigit, JOINER } from './character-classes.ts'
import type { BidiRun, RangeMeasure, TextDirection } from './text-types.ts'

export function firstStrongDirection(text: string, start = 0, end = text.length): TextDirection | null {
  for (let index = start; index < end;) {
    const code = text.codePointAt(index)!
    const direction = directionOf(code)
    if (direction) return direction
    index += code > 0xffff ? 2 : 1
  }
  return null
}

/** Every line of a text asks, so the last text's answers are kept: 1 at each index that is read from the right. */
let known = { content: '', isFromRight: new Uint8Array(1) }

function paragraphDirections(content: string) {
  const isFromRight = new Uint8Array(content.length + 1)
  let direction = firstStrongDirection(content, 0, content.length)
  let start = 0
  for (const { length } of content.split('\n')) {
    direction = firstStrongDirection(content, start, start + length) ?? direction
    if (direction === 'rtl') isFromRight.fill(1, start, start + length + 1)
    start += length + 1
  }
  return isFromRight
}

/** A paragraph without letters is read like the one before it. */
export function paragraphDirectionAt(content: string, index: number): TextDirection {
  if (known.content !== content) known = { content, isFromRight: paragraphDirections(content) }
  return known.isFromRight[Math.min(index, content.length)] ? 'rtl' : 'ltr'
}

type CharacterClass = 'left' | 'right' | 'number' | 'neutral'

/**
 * The line's runs of one direction, from left to right as they are seen. `directionAt` gives the direction that a
 * style sets for a character.
 */
export function computeBidiRuns(
  lineText: string,
  baseDir: TextDirection,
  mrX: RangeMeasure,
  directionAt?: (index: number) => TextDirection | null,
): BidiRun[] {
  const { length } = lineText
  if (!length) return [{ start: 0, end: 0, dir: baseDir, x: 0, w: 0 }]
  const classes = classify(lineText, directionAt)
  extendNumbers(lineText, classes)
  joinNumbersToLeftText(classes, baseDir)
  pairBrackets(lineText, classes, baseDir)
  if (baseDir === 'ltr' && !classes.includes('right')) {
    return [{ start: 0, end: length, dir: 'ltr', x: 0, w: mrX(0, length) }]
  }
  let x = 0
  return visualOrder(levelRuns(resolveLevels(classes, baseDir))).map(({ start, end, level }) => {
    const run: BidiRun = { start, end, dir: level % 2 ? 'rtl' : 'ltr', x, w: mrX(start, end) }
    x += run.w
    return run
  })
}

function classify(text: string, directionAt?: (index: number) => TextDirection | null): CharacterClass[] {
  const classes: CharacterClass[] = []
  for (let index = 0; index < text.length; index++) {
    const code = text.codePointAt(index)!
    const explicit = directionAt?.(index)
    const own = explicit ? (explicit === 'rtl' ? 'right' : 'left') : classOf(code)
    // Marks and joiners stay with what they belong to.
    classes.push(!explicit && index > 0 && ridesOnPrevious(code) ? classes[index - 1]! : own)
    if (code > 0xffff) classes.push(classes[index++]!)
  }
  return classes
}

function classOf(code: number): CharacterClass {
  if (isDigit(code)) return 'number'
  const direction = directionOf(code)
  if (!direction) return 'neutral'
  return direction === 'rtl' ? 'right' : 'left'
}

function ridesOnPrevious(code: number): boolean {
  return code === JOINER || (code >= 0x300 && isCombiningMark(String.fromCodePoint(code)))
}

/** Points, commas, colons, slashes, signs and the spaces that group digits, with their Arabic and typographic forms. */
const SEPARATOR = /[.,:/+\-\u00a0\u060c\u066b\u066c\u202f\u2044\u2212]/
/** Percent, per mille, degrees, currencies and the like. */
const UNIT_SIGN = /[#%\u00b0\u00b1\u2030-\u2034\p{Sc}]/u

/** One separator between digits, and unit signs beside them, are part of the number (Unicode's rules W4 and W5). */
function extendNumbers(text: string, classes: CharacterClass[]): void {
  const isNumber = (index: number) => classes[index] === 'number'
  for (let index = 1; index < text.length - 1; index++) {
    if (isNumber(index - 1) && isNumber(index + 1) && SEPARATOR.test(text[index]!)) classes[index] = 'number'
  }
  const isUnitSign = (index: number) => classes[index] === 'neutral' && UNIT_SIGN.test(text[index]!)
  for (let index = 0; index < text.length; index++) {
    if (!isNumber(index)) continue
    for (let before = index - 1; isUnitSign(before); before--) classes[before] = 'number'
    if (isUnitSign(index + 1)) classes[index + 1] = 'number'
  }
}

/** Numbers after a word that is read from left to right go on with it (rule W7). */
function joinNumbersToLeftText(classes: CharacterClass[], baseDir: TextDirection): void {
  let isAfterLeft = baseDir === 'ltr'
  for (const [index, own] of classes.entries()) {
    if (own === 'number' && isAfterLeft) classes[index] = 'left'
    else if (own === 'left' || own === 'right') isAfterLeft = own === 'left'
  }
}

const BRACKETS: ReadonlyMap<string, string> = new Map([
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
])

/** Gives both brackets of a pair one direction, so that they enclose the same text as it is seen. */
function pairBrackets(text: string, classes: CharacterClass[], baseDir: TextDirection): void {
  const base = baseDir === 'rtl' ? 'right' : 'left'
  if (!classes.includes(base === 'right' ? 'left' : 'right')) return
  const open: { closing: string; index: number }[] = []
  const pairs: [number, number][] = []
  for (const [index, own] of classes.entries()) {
    if (own !== 'neutral') continue
    const closing = BRACKETS.get(text[index]!)
    if (closing) open.push({ closing, index })
    const match = open.findLastIndex((bracket) => bracket.closing === text[index])
    if (match < 0) continue
    pairs.push([open[match]!.index, index])
    open.length = match
  }
  for (const [start, end] of pairs.sort(([a], [b]) => a - b)) {
    const inside = classes.slice(start + 1, end).map(strongClass)
    const strong = inside.filter((own) => own !== null)
    if (!strong.length) continue
    const before =
      classes
        .slice(0, start)
        .map(strongClass)
        .findLast((own) => own !== null) ?? base
    const direction = strong.includes(base) ? base : before
    classes[start] = classes[end] = direction
  }
}

/** Numbers count as text from right to left here. */
function strongClass(own: CharacterClass): 'left' | 'right' | null {
  if (own === 'neutral') return null
  return own === 'left' ? 'left' : 'right'
}

/** Odd levels are read from right to left. */
function resolveLevels(classes: CharacterClass[], baseDir: TextDirection): number[] {
  const baseLevel = baseDir === 'rtl' ? 1 : 0
  const leftLevel = baseDir === 'rtl' ? 2 : 0
  const levelOf = { left: leftLevel, right: 1, number: 2, neutral: null }
  const levels = classes.map((own) => levelOf[own])
  return fillNeutrals(levels, classes, baseLevel, leftLevel)
}

function fillNeutrals(
  levels: (number | null)[],
  classes: readonly CharacterClass[],
  baseLevel: number,
  leftLevel: number,
): number[] {
  const isRight = (index: number) => (classes[index] ? classes[index] !== 'left' : baseLevel === 1)
  for (let start = 0; start < levels.length; start++) {
    if (levels[start] !== null) continue
    let end = start
    while (levels[end] === null) end++
    const sides = Number(isRight(start - 1)) + Number(isRight(end))
    levels.fill([leftLevel, baseLevel, 1][sides]!, start, end)
    start = end
  }
  return levels as number[]
}

interface LevelRun {
  start: number
  end: number
  level: number
}

function levelRuns(levels: readonly number[]): LevelRun[] {
  const runs: LevelRun[] = []
  levels.forEach((level, index) => {
    const last = runs.at(-1)
    if (last?.level === level) last.end = index + 1
    else runs.push({ start: index, end: index + 1, level })
  })
  return runs
}

function visualOrder(runs: LevelRun[]): LevelRun[] {
  for (let level = Math.max(...runs.map((run) => run.level)); level >= 1; level--) {
    for (let start = 0; start < runs.length; start++) {
      if (runs[start]!.level < level) continue
      let end = start
      while (end < runs.length && runs[end]!.level >= level) end++
      runs.splice(start, end - start, ...runs.slice(start, end).reverse())
      start = end
    }
  }
  return runs
}
