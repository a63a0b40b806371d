import type { CharacterStyle, StyleRun } from '../../document/records/layer-types.ts'
import {
  applyRunStyle,
  diffText,
  normalizeStyleRuns,
  shiftRunsForEdit,
  shiftRunsForNumbers,
  STYLE_RUN_KEYS,
  styleAtIndex,
  type StylePatch,
  type TextEdit,
  uniformRunStyle,
} from '../../document/text/style-runs.ts'
import type { TextSelection } from '../../document/text/text-selection.ts'
import { copyRecord } from './working-copy.ts'

const NO_STYLE: StylePatch = Object.fromEntries(STYLE_RUN_KEYS.map((key) => [key, null]))

// The style for the first characters that are typed into an empty text, by the id of its layer.
const typedStyles = new Map<string, CharacterStyle>()

/** A style without members forgets the one from before. */
export function rememberTypedTextStyle(layerId: string, style: CharacterStyle): void {
  if (Object.keys(style).length > 0) typedStyles.set(layerId, copyRecord(style))
  else typedStyles.delete(layerId)
}

function takeTypedStyle(layerId: string): CharacterStyle {
  const style = typedStyles.get(layerId) ?? {}
  typedStyles.delete(layerId)
  return style
}

function runOf(style: CharacterStyle, length: number): StyleRun[] {
  return normalizeStyleRuns([{ start: 0, end: length, ...style }])
}

/** The change that replaces the range; null when it can't make one text out of the other. */
function editOfRange(before: string, after: string, { start, end }: TextSelection): TextEdit | null {
  const rest = before.slice(end)
  const inserted = after.length - start - rest.length
  const isMeant = inserted >= 0 && after.startsWith(before.slice(0, start)) && after.endsWith(rest)
  return isMeant ? { at: start, removed: end - start, inserted } : null
}

/**
 * The style runs after a text was edited. Typing into a text that was emptied goes on in its style. What was selected
 * before, if known, is replaced as a whole, also where the new text begins or ends with the same letters. `deleted` is the
 * style of what stood there until right before.
 */
export function styleRunsAfterTextEdit(
  layerId: string,
  runs: readonly StyleRun[] | undefined,
  before: string,
  after: string,
  selected?: TextSelection | null,
  deleted?: CharacterStyle,
): StyleRun[] {
  const { at, removed, inserted } = (selected && editOfRange(before, after, selected)) ?? diffText(before, after)
  if (before !== '' && removed === before.length) {
    const style = styleAtIndex(runs, 0)
    const hasStyle = Object.keys(style).length > 0
    if (inserted === 0) {
      if (hasStyle) rememberTypedTextStyle(layerId, style)
      return []
    }
    const typed = takeTypedStyle(layerId)
    return runOf(hasStyle ? style : typed, inserted)
  }
  const typed = inserted > 0 || before !== '' ? takeTypedStyle(layerId) : {}
  if (before === '' && Object.keys(typed).length > 0) return runOf(typed, inserted)
  const shifted = shiftRunsForEdit(runs, at, removed, inserted)
  const style = removed > 0 ? styleAtIndex(runs, at) : deleted
  if (!style || inserted === 0) return shifted
  // What replaces characters looks like the first of them.
  return applyRunStyle(shifted, at, at + inserted, { ...NO_STYLE, ...style })
}

/** The style runs after a layer was given another text as a whole: by an AI client, or with a keyframe. */
export function styleRunsOfNewText(
  layerId: string,
  runs: readonly StyleRun[] | undefined,
  before: string,
  after: string,
): StyleRun[] {
  const kept = shiftRunsForNumbers(runs, before, after)
  if (kept) return kept
  // A number is new as a whole, also where it ends like the one before.
  const { at, removed } = diffText(before, after)
  let end = at + removed
  if (removed > 0 && /\d/.test(before[end - 1]!)) while (/\d/.test(before[end] ?? '')) end++
  return styleRunsAfterTextEdit(layerId, runs, before, after, { start: at, end })
}

/** Gives a stroke that becomes visible a width, where the range has none or several. */
export function withVisibleStrokeWidth(
  patch: StylePatch,
  runs: readonly StyleRun[] | undefined,
  start: number,
  end: number,
  strokeWidth: number,
): StylePatch {
  if (typeof patch.strokeWidth === 'number') return patch
  const { strokePaint, strokeColor } = patch
  const showsStroke = (strokePaint && strokePaint.type !== 'none') || (strokeColor && strokeColor.a > 0)
  return showsStroke && !uniformRunStyle(runs, start, end, 'strokeWidth') ? { ...patch, strokeWidth } : patch
}
