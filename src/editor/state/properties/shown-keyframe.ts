import type { TextProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import {
  applyStyleSnapshot,
  captureTextStyle,
  contentKeyframeAt,
  followStyleChange,
  recordStyleSnapshot,
} from '../../../document/text/style-snapshots.ts'
import { getActiveComp } from '../document-lookups.ts'
import { getState } from '../store-state.ts'
import { plainRecord } from '../working-copy.ts'
import { selectedIdsOf } from './keyframe-set.ts'
import { keyframeAt } from './property-access.ts'

/** How far a keyframe is shown beside its own time: rows show those between two frames on the nearest one. */
export const halfFrame = () => 0.5 / (getActiveComp(getState().project)?.fps ?? 30)

/**
 * To be called before an edit at a time. Another frame rate leaves keyframes between two frames, and their rows show
 * them on the nearest one: without another keyframe there, the one that is shown moves onto the time, and is edited.
 */
export function takeShownKeyframe(property: AnimatedProperty, time: number): void {
  if (property.keyframes.length === 0 || keyframeAt(property, time)) return
  const distances = plainRecord(property.keyframes).map((key) => Math.abs(key.time - time))
  const nearest = Math.min(...distances)
  if (nearest < halfFrame()) property.keyframes[distances.indexOf(nearest)]!.time = time
}

/**
 * To be called while the record has the style of the text that shows at the time. Where that text's keyframe is
 * selected together with others, what it answers keeps the edited style for it and changes the others alike; elsewhere
 * it answers false.
 */
function followTextStyle(layerId: string, text: TextProps, time: number): () => boolean {
  const selected = selectedIdsOf(getState().selectedKeyframes, layerId, 'props.text.content')
  const keys = plainRecord(text.content.keyframes).filter(({ id }) => selected.has(id))
  const shown = contentKeyframeAt(text, time)
  if (keys.length < 2 || !shown || !selected.has(shown.id)) return () => false
  const before = captureTextStyle(text)
  const { id: shownId, value: content } = shown
  return () => {
    // Another text, or a new keyframe, gets a style for itself.
    const now = contentKeyframeAt(text, time)
    if (now?.id !== shownId || now.value !== content) return false
    const edited = { style: captureTextStyle(text), length: content.length }
    text.styleStates ??= {}
    for (const { id, value } of keys) {
      const style = plainRecord(text.styleStates[id]) ?? before
      text.styleStates[id] = followStyleChange({ style, length: value.length }, before, edited)
    }
    text.styleStates[shownId] = edited.style
    return true
  }
}

/** Lets `edit` change a text as it shows at a time, where a keyed text has a style of its own. */
export function editShownText(layerId: string, text: TextProps, edit: () => void, time = getState().currentTime): void {
  takeShownKeyframe(text.content, time)
  applyStyleSnapshot(text, time)
  const follow = followTextStyle(layerId, text, time)
  edit()
  if (!follow()) recordStyleSnapshot(text, time)
}
