import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { TextProps } from '../../../document/records/layer-types.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { expandRawRangeToTokens, snapRawCaret, type TextVariableMap } from '../../../document/text/text-variable-map.ts'
import { expandTextVariables, textVariableModifiers } from '../../../document/text/text-variables.ts'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { TextCarets } from '../drawing/text-carets.ts'

function textPropsOf(layerId: string): TextProps | null {
  const props = findActiveLayer(editorStore.getState().project, layerId)?.props
  return props?.type === 'text' ? props.text : null
}

/** The layer's text at the playhead, with line breaks as text fields have them. */
export function editedTextOf(layerId: string): string {
  const text = textPropsOf(layerId)
  const content = text ? interpolateKeyframes(text.content, editorStore.getState().currentTime) : ''
  return content.includes('\r') ? content.replaceAll(/\r\n?/g, '\n') : content
}

export function editedCaretsOf(layerId: string): TextCarets | null {
  const { project, currentTime } = editorStore.getState()
  const layer = findActiveLayer(project, layerId)
  return layer && TextCarets.of(getActiveComp(project)!, layer, currentTime)
}

/** Null for a text without variables. */
function variablesIn(layerId: string): TextVariableMap | null {
  const { project, currentTime } = editorStore.getState()
  const text = textPropsOf(layerId)
  const variables = text ? textVariableModifiers(text.content) : []
  if (variables.length === 0) return null
  const { fps } = getActiveComp(project)!
  const { map } = expandTextVariables(editedTextOf(layerId), undefined, variables, currentTime, fps)
  return map.atomicRanges.length > 0 ? map : null
}

/** Carets step over the names of variables, on from where they came; ranges take them in whole. */
export function selectionBesideVariables(
  layerId: string,
  { start, end }: TextSelection,
  lastCaret: number | null,
): TextSelection {
  const map = variablesIn(layerId)
  if (!map) return { start, end }
  if (start !== end) return expandRawRangeToTokens(map, start, end)
  const caret = snapRawCaret(map, start, lastCaret === null ? 0 : Math.sign(start - lastCaret))
  return { start: caret, end: caret }
}

/** The name of the variable that the key would cut into. */
export function variableBeside(layerId: string, caret: number, key: 'Backspace' | 'Delete'): TextSelection | null {
  const inside = caret + (key === 'Backspace' ? -0.5 : 0.5)
  const token = variablesIn(layerId)?.segments.find(
    ({ atomic, rawStart, rawEnd }) => atomic && rawStart < inside && inside < rawEnd,
  )
  return token ? { start: token.rawStart, end: token.rawEnd } : null
}
