import { isSameValue } from '../../../base/same-value.ts'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { CharacterStyle, FontAxes, StyleRun, TextProps } from '../../../document/records/layer-types.ts'
import { stylesInRange } from '../../../document/text/style-runs.ts'
import { styleSnapshotAt } from '../../../document/text/style-snapshots.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { textBeforePreview } from '../../state/previews.ts'
import { selectedTextRange } from '../../properties/color/layer-paint.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'

/** What the controls of a text show: what all its characters, or all selected ones, have in common. */
export interface ShownTextStyle
  extends
    Required<Pick<CharacterStyle, 'fontFamily' | 'fontWeight' | 'fontSize' | 'leading' | 'tracking' | 'charWidth'>>,
    Pick<CharacterStyle, 'caps' | 'script'>,
    Pick<TextProps, 'align'> {
  italic: boolean
  fontAxes: FontAxes | undefined
  /** Of the characters themselves, besides the weight and slant of the font. */
  bold: boolean
  slanted: boolean
  underline: boolean
  strokeWidth: number
  strokePosition: 'inside' | 'center' | 'outside'
  strokeOverFill: boolean
  verticalAlign: NonNullable<TextProps['verticalAlign']>
  hasBox: boolean
}

type BaseStyle = Pick<
  TextProps,
  'fontFamily' | 'fontWeight' | 'fontAxes' | 'italic' | 'lineHeight' | 'align' | 'verticalAlign' | 'strokeOverFill'
> & { fontSize: number; letterSpacing: number; styleRuns?: readonly StyleRun[] }

/** The style of the record itself, whatever its text is keyed with. */
export function ownBaseStyle(text: TextProps, time: number): BaseStyle {
  const { fontSize, letterSpacing } = text
  return {
    ...text,
    fontSize: interpolateKeyframes(fontSize, time),
    letterSpacing: interpolateKeyframes(letterSpacing, time),
  }
}

/** That of the text which shows at the time, where each has its own. What is keyed itself counts before it. */
function baseStyleAt(text: TextProps, time: number): BaseStyle {
  const own = ownBaseStyle(text, time)
  const style = styleSnapshotAt(text, time)
  if (!style) return own
  const { fontSize, letterSpacing } = text
  return {
    ...style,
    ...(fontSize.keyframes.length > 0 && { fontSize: own.fontSize }),
    ...(letterSpacing.keyframes.length > 0 && { letterSpacing: own.letterSpacing }),
  }
}

/** Characters that differ count as having the style of the whole text. */
export function shownStyleOf(base: BaseStyle, { start, end }: TextSelection, hasBox = false): ShownTextStyle {
  const styles = stylesInRange(base.styleRuns, start, end)
  const shared = <Key extends keyof CharacterStyle>(key: Key): CharacterStyle[Key] =>
    styles.every((style) => isSameValue(style[key], styles[0]![key])) ? styles[0]?.[key] : undefined
  const all = (key: keyof CharacterStyle) => styles.length > 0 && styles.every((style) => style[key])
  return {
    fontFamily: shared('fontFamily') ?? base.fontFamily,
    fontWeight: shared('fontWeight') ?? base.fontWeight,
    fontAxes: shared('fontAxes') ?? base.fontAxes,
    italic: shared('italic') ?? base.italic ?? false,
    fontSize: shared('fontSize') ?? base.fontSize,
    leading: shared('leading') ?? base.lineHeight,
    tracking: shared('tracking') ?? base.letterSpacing,
    charWidth: shared('charWidth') ?? 1,
    caps: shared('caps'),
    script: shared('script'),
    bold: all('bold'),
    slanted: all('italic'),
    underline: all('underline'),
    strokeWidth: shared('strokeWidth') ?? 0,
    strokePosition: shared('strokePosition') ?? 'center',
    strokeOverFill: base.strokeOverFill ?? false,
    align: base.align,
    verticalAlign: base.verticalAlign ?? 'top',
    hasBox,
  }
}

let last: { text: TextProps; time: number; selection: TextSelection | null; style: ShownTextStyle } | null = null

/** Null for layers that aren't texts. While a style is tried out, that from before. */
export function readShownTextStyle(state: EditorState, layerId: string): ShownTextStyle | null {
  const props = findActiveLayer(state.project, layerId)?.props
  if (props?.type !== 'text') return null
  const text = textBeforePreview(layerId) ?? props.text
  const time = panelTime(state)
  const selection = selectedTextRange(layerId)
  // All controls of a text read it after each change.
  if (last?.text !== text || last.time !== time || last.selection !== selection) {
    const whole = { start: 0, end: interpolateKeyframes(text.content, time).length }
    last = {
      text,
      time,
      selection,
      style: shownStyleOf(baseStyleAt(text, time), selection ?? whole, text.boxSize !== undefined),
    }
  }
  return last.style
}

/** One part of what is shown. The component is redrawn only when that changes. */
export function useShownTextStyle<Selected>(
  layerId: string,
  select: (style: ShownTextStyle) => Selected,
): Selected | null {
  return useStoreWhenOnScreen(
    (state) => {
      const style = readShownTextStyle(state, layerId)
      return style && select(style)
    },
    false,
    isSameValue,
  )
}
