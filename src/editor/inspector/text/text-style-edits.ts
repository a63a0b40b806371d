import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { TextProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { applyRunStyle, type StylePatch } from '../../../document/text/style-runs.ts'
import type { ToggledTextStyle } from '../../state/actions/text-styles.ts'
import { editorStore } from '../../state/editor-store.ts'
import { multiEditTextTargets } from '../../state/multi-edit/multi-edit-targets.ts'
import {
  editTextOnSelection,
  setTextStyleOnSelection,
  toggleTextStyleOnSelection,
} from '../../state/multi-edit/text-edits.ts'
import { setValueAtTime } from '../../state/properties/property-access.ts'
import { takeShownKeyframe } from '../../state/properties/shown-keyframe.ts'
import { plainRecord } from '../../state/working-copy.ts'
import { selectedTextRange } from '../../properties/color/layer-paint.ts'
import { ownBaseStyle, readShownTextStyle, shownStyleOf, type ShownTextStyle } from './shown-text-style.ts'

// Every edit changes the selected characters where some are, and else the whole of each selected text.

/** Members of a text's own style, without which no text can be. */
type BasePatch = Pick<StylePatch, 'fontAxes'> & {
  [Key in 'fontFamily' | 'fontWeight' | 'italic' | 'fontSize' | 'leading' | 'tracking']?: NonNullable<StylePatch[Key]>
}

export function applyCharStyle(layerId: string, patch: StylePatch): void {
  const selection = selectedTextRange(layerId)
  if (selection) editorStore.getState().setTextRangeStyle(layerId, patch, selection)
  else setTextStyleOnSelection(layerId, patch)
}

export function toggleCharStyle(layerId: string, key: ToggledTextStyle): void {
  const selection = selectedTextRange(layerId)
  if (selection) editorStore.getState().toggleTextStyle(layerId, key, selection)
  else toggleTextStyleOnSelection(layerId, key)
}

function setBaseStyle(text: TextProps, patch: BasePatch, time: number) {
  const { fontSize, tracking, leading, fontAxes, ...plain } = patch
  Object.assign(text, plain)
  if (fontAxes) text.fontAxes = fontAxes
  else if (fontAxes === null) delete text.fontAxes
  if (leading !== undefined) text.lineHeight = leading
  const write = (property: AnimatedProperty<number>, value: number | undefined) => {
    if (value === undefined) return
    takeShownKeyframe(property, time)
    setValueAtTime(property, value, time)
  }
  write(text.fontSize, fontSize)
  write(text.letterSpacing, tracking)
}

/**
 * Changes what texts have as a whole; characters that had a style of their own follow. `patchFor` is asked for each
 * text, with what that text shows.
 */
export function applyBaseStyle(layerId: string, patchFor: (shown: ShownTextStyle) => BasePatch): void {
  const state = editorStore.getState()
  const shown = readShownTextStyle(state, layerId)
  if (!shown) return
  const selection = selectedTextRange(layerId)
  if (selection) return state.setTextRangeStyle(layerId, patchFor(shown), selection)
  const { currentTime } = state
  editTextOnSelection(layerId, (text) => {
    const present = plainRecord(text)
    const whole = { start: 0, end: interpolateKeyframes(present.content, currentTime).length }
    const patch = patchFor(shownStyleOf(ownBaseStyle(present, currentTime), whole))
    setBaseStyle(text, patch, currentTime)
    if (!present.styleRuns) return
    const ownStyles = Object.fromEntries(Object.keys(patch).map((key) => [key, null]))
    text.styleRuns = applyRunStyle(present.styleRuns, whole.start, whole.end, ownStyles)
  })
  state.rememberTextStyleChoice(patchFor(shown))
}

/** Alignment and the like, which single characters don't have. */
export function applyParagraphStyle(
  layerId: string,
  style: Partial<Pick<TextProps, 'align' | 'verticalAlign' | 'strokeOverFill'>>,
): void {
  editTextOnSelection(layerId, (text) => {
    Object.assign(text, style)
    if (!text.strokeOverFill) delete text.strokeOverFill
  })
}

/** Shows an edit without making it; null ends that. */
export function previewTextEdit(layerId: string, edit: (() => void) | null): void {
  const { previewTextStyle, endTextStylePreview } = editorStore.getState()
  if (!edit) endTextStylePreview()
  else previewTextStyle(selectedTextRange(layerId) ? [layerId] : multiEditTextTargets(layerId), edit)
}
