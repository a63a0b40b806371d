import type { StyleRun, TextAlign } from '../../../document/records/layer-types.ts'
import { computeBidiRuns, paragraphDirectionAt } from './bidi-runs.ts'
import { hasArabic } from './character-classes.ts'
import { resolvedStyleAt, styleRunDirectionAt, trackingPx } from './character-styles.ts'
import { bidiRunMeasurer } from './text-measuring.ts'
import type {
  BidiRun,
  LinePlacement,
  RangeMeasure,
  TextBaseStyle,
  TextDirection,
  TextLine,
  TextMeasure,
} from './text-types.ts'

/** Lines with more room to fill than this share of their width stay as they are. */
const MAX_JUSTIFIED_GAP = 0.6

/** What the lines of one drawing have in common. */
interface LineContext {
  /** The finished text. */
  content: string
  base: TextBaseStyle
  styleRuns: readonly StyleRun[] | null
  trackingBoost: number
  measure: TextMeasure
  /** Of the box, or of the widest line. */
  width: number
  isBox: boolean
  align: TextAlign
}

/**
 * The letter spacing after a line's last letter, which alignment leaves out. Lines that end on their left, in a hyphen
 * or in Arabic have none.
 */
function trailingTrackingWidth(
  base: TextBaseStyle,
  styleRuns: readonly StyleRun[] | null | undefined,
  trackingBoost: number,
  line: TextLine,
  baseDir: TextDirection,
  runs: readonly BidiRun[],
): number {
  const last = runs.at(-1)
  if (line.hyphen || !line.text || (last?.dir ?? baseDir) !== 'ltr') return 0
  const index = (last?.end ?? line.text.length) - 1
  const character = line.text[index]
  if (character === undefined || hasArabic(character)) return 0
  const style = resolvedStyleAt(base, styleRuns, line.start + index)
  return trackingPx(style, trackingBoost) * style.charWidth
}

export function placeLine(line: TextLine, context: LineContext): LinePlacement {
  const { content, base, styleRuns, trackingBoost, measure, width } = context
  const baseDir = paragraphDirectionAt(content, line.start)
  const plain = bidiRunMeasurer(line.text, line.start, measure)
  const runsBy = (mrX: RangeMeasure) =>
    computeBidiRuns(line.text, baseDir, mrX, (index) => styleRunDirectionAt(styleRuns, line.start + index))
  const hyphenWidth = line.hyphen ? measure('-', line.end - 1) : 0
  let runs = runsBy(plain)
  const trailing = trailingTrackingWidth(base, styleRuns, trackingBoost, line, baseDir, runs)
  const spaceExtra = line.whole
    ? placeLine(line.whole, context).spaceExtra
    : isJustified(line, context)
      ? extraPerSpace(line, width, endOf(runs) + hyphenWidth - trailing)
      : 0
  const mrX = spaceExtra ? withWiderSpaces(line.text, plain, spaceExtra) : plain
  if (spaceExtra) runs = runsBy(mrX)
  const textW = endOf(runs)
  const spare = width - (textW + hyphenWidth - trailing)
  const isRtl = baseDir === 'rtl'
  const x = spare * (spaceExtra ? Number(isRtl && line.whole !== undefined) : ALIGNED_SHARES[context.align])
  const textX = isRtl ? x + hyphenWidth : x
  return { baseDir, runs, mrX, textX, textW, hyphenX: isRtl ? x : x + textW, trailing, spaceExtra }
}

/** How much of a line's spare room lies on its left; for justified text, of lines that aren't stretched. */
export const ALIGNED_SHARES: Readonly<Record<TextAlign, number>> = {
  left: 0,
  center: 0.5,
  right: 1,
  'justify-left': 0,
  'justify-center': 0.5,
  'justify-right': 1,
  'justify-all': 0,
}

function endOf(runs: readonly BidiRun[]): number {
  const last = runs.at(-1)
  return last ? last.x + last.w : 0
}

/** Every line of a text box, but the last of a paragraph only when all lines are to be filled. */
function isJustified({ end }: TextLine, { isBox, align, content }: LineContext): boolean {
  if (!isBox || !align.startsWith('justify')) return false
  return align === 'justify-all' || (end < content.length && content[end] !== '\n')
}

function extraPerSpace({ text }: TextLine, width: number, natural: number): number {
  const spaces = text.split(' ').length - 1
  const gap = width - natural
  return spaces === 0 || gap <= 0 || gap > MAX_JUSTIFIED_GAP * width ? 0 : gap / spaces
}

function withWiderSpaces(text: string, measure: RangeMeasure, extra: number): RangeMeasure {
  const spacesBefore = [0]
  for (const character of text.split('')) spacesBefore.push(spacesBefore.at(-1)! + (character === ' ' ? 1 : 0))
  return (a, b) => measure(a, b) + (b > a ? extra * (spacesBefore[b]! - spacesBefore[a]!) : 0)
}
