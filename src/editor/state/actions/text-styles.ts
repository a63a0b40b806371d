import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Layer, StyleRun, TextProps } from '../../../document/records/layer-types.ts'
import { isColor } from '../../../document/records/value-predicates.ts'
import { applyRunStyle, runHasStyle, type StylePatch, toggleRunStyle } from '../../../document/text/style-runs.ts'
import { styleRunsAt } from '../../../document/text/style-snapshots.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { findActiveLayer } from '../document-lookups.ts'
import { changeLayer } from '../layer-change.ts'
import { rememberPaint, rememberPaintColor, rememberStrokeWidth, rememberTextStyleChoice } from '../new-layer-styles.ts'
import { editShownText } from '../properties/shown-keyframe.ts'
import { isSameValue } from '../../../base/same-value.ts'
import { getState } from '../store-state.ts'
import { withVisibleStrokeWidth } from '../typed-text-style.ts'
import { isRecordingSuppressed } from '../undo-history.ts'
import { plainRecord } from '../working-copy.ts'
import { NEW_STROKE_WIDTH } from './property-values.ts'

export type ToggledTextStyle = 'bold' | 'italic' | 'underline'

/** Without a range, the whole text is meant. */
interface TextStyleActions {
  toggleTextStyle: (layerId: string, key: ToggledTextStyle, range?: TextSelection) => void
  setTextRangeStyle: (layerId: string, patch: StylePatch, range?: TextSelection) => void
}

/** The whole text as a range, as long as it is at the playhead. */
export function wholeTextRange(text: TextProps): TextSelection {
  return { start: 0, end: interpolateKeyframes(text.content, getState().currentTime).length }
}

function textRange(layerId: string, range?: TextSelection): { text: TextProps; range: TextSelection } | null {
  const props = findActiveLayer(getState().project, layerId)?.props
  if (props?.type !== 'text') return null
  const wanted = range ?? wholeTextRange(props.text)
  return wanted.end > wanted.start ? { text: props.text, range: wanted } : null
}

/** Changes the style runs that show at the playhead. */
function changeStyleRuns({ id, props }: Layer, change: (runs: readonly StyleRun[] | undefined) => StyleRun[]) {
  if (props.type !== 'text') return
  const { text } = props
  editShownText(id, text, () => {
    const present = plainRecord(text.styleRuns)
    const runs = change(present)
    if (!isSameValue(runs, present ?? [])) text.styleRuns = runs
  })
}

function toggleTextStyle(layerId: string, key: ToggledTextStyle, wanted?: TextSelection) {
  const target = textRange(layerId, wanted)
  if (!target) return
  const { start, end } = target.range
  const runs = styleRunsAt(target.text, getState().currentTime)
  rememberTextStyleChoice({ [key]: runHasStyle(runs, start, end, key) ? null : true })
  changeLayer(layerId, (layer) => changeStyleRuns(layer, (present) => toggleRunStyle(present, start, end, key)))
}

/** What is chosen for a range, the next new text starts with. */
function rememberRangeStyle(patch: StylePatch, widened: StylePatch) {
  if (isRecordingSuppressed()) return
  if (isColor(patch.fill)) rememberPaintColor('text', 'fill', patch.fill)
  if (isColor(patch.strokeColor)) rememberPaintColor('text', 'stroke', patch.strokeColor)
  rememberStrokeWidth('text', widened.strokeWidth)
  if (patch.fillPaint !== undefined) rememberPaint('text', 'fill', patch.fillPaint)
  if (patch.strokePaint !== undefined) rememberPaint('text', 'stroke', patch.strokePaint)
  rememberTextStyleChoice(patch)
}

function setTextRangeStyle(layerId: string, patch: StylePatch, wanted?: TextSelection) {
  const target = textRange(layerId, wanted)
  if (!target) return
  const { start, end } = target.range
  const widen = (runs: readonly StyleRun[] | undefined) =>
    withVisibleStrokeWidth(patch, runs, start, end, NEW_STROKE_WIDTH)
  // Single letters are kerned to fit their neighbours, which no other text has.
  const { tracking: _tracking, charWidth: _charWidth, ...example } = patch
  const isWhole = end - start >= wholeTextRange(target.text).end
  rememberRangeStyle(isWhole ? patch : example, widen(styleRunsAt(target.text, getState().currentTime)))
  changeLayer(layerId, (layer) => changeStyleRuns(layer, (runs) => applyRunStyle(runs, start, end, widen(runs))))
}

export const textStyleActions: TextStyleActions = { toggleTextStyle, setTextRangeStyle }
