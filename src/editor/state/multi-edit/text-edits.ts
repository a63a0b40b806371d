/*
 * Spreads text edits from one layer over the layers edited along with it. For style patches, texts
 * take the whole patch as character styles and shape-like layers only its stroke, as property
 * values at the current time. Toggling and content edits skip whatever is not a text.
 */
import type { Layer, TextProps } from '../../../document/records/layer-types.ts'
import { isShapeLike } from '../../../document/records/value-predicates.ts'
import { runHasStyle, type StylePatch } from '../../../document/text/style-runs.ts'
import { styleRunsAt } from '../../../document/text/style-snapshots.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { updateLayer } from '../actions/layer-update.ts'
import { propertyValueActions } from '../actions/property-values.ts'
import { textStyleActions, type ToggledTextStyle, wholeTextRange } from '../actions/text-styles.ts'
import { editShownText } from '../properties/shown-keyframe.ts'
import { getState } from '../store-state.ts'
import { editTargets } from './multi-edit-targets.ts'

// The range is one of the edited text; other texts are styled as a whole.

function setShapeStroke({ id }: Layer, patch: StylePatch) {
  const { currentTime } = getState()
  const { strokeWidth, strokeColor } = patch
  const set = (path: string, value: Parameters<typeof propertyValueActions.setPropertyValue>[2]) =>
    propertyValueActions.setPropertyValue(id, path, value, currentTime)
  // Undefined means the patch leaves the width alone, while null means no stroke, which a shape
  // expresses as width 0.
  if (strokeWidth !== undefined) set('props.shape.strokeWidth', strokeWidth ?? 0)
  if (strokeColor) set('props.shape.stroke', strokeColor)
}

export function setTextStyleOnSelection(layerId: string, patch: StylePatch, range?: TextSelection): void {
  editTargets(layerId, (target, edited) => {
    if (isShapeLike(target)) return () => setShapeStroke(target, patch)
    if (target.props.type !== 'text') return null
    return () => textStyleActions.setTextRangeStyle(target.id, patch, target === edited ? range : undefined)
  })
}

/**
 * Null stands for a layer that is not a text, apart from false for a text without the style.
 */
function hasStyle({ props }: Layer, key: ToggledTextStyle, range?: TextSelection): boolean | null {
  if (props.type !== 'text') return null
  const { start, end } = range ?? wholeTextRange(props.text)
  return runHasStyle(styleRunsAt(props.text, getState().currentTime), start, end, key)
}

/** All texts end up with the style, or all without. */
export function toggleTextStyleOnSelection(layerId: string, key: ToggledTextStyle, range?: TextSelection): void {
  editTargets(layerId, (target, edited) => {
    const had = hasStyle(edited, key, range)
    const ownRange = target === edited ? range : undefined
    // Only texts in the same state as the edited one are toggled. If the edited text has the style
    // and another lacks it, just the first is toggled and both end up without.
    if (had === null || hasStyle(target, key, ownRange) !== had) return null
    return () => textStyleActions.toggleTextStyle(target.id, key, ownRange)
  })
}

/** `mutate` changes a working copy of each text record. */
export function editTextOnSelection(layerId: string, mutate: (text: TextProps) => void): void {
  editTargets(layerId, ({ id, props }) => {
    if (props.type !== 'text') return null
    return () =>
      updateLayer(id, (layer) => {
        // The check is repeated because the one above covers the outer `props`, not those of the
        // working copy.
        if (layer.props.type !== 'text') return
        const { text } = layer.props
        editShownText(id, text, () => mutate(text))
      })
  })
}
