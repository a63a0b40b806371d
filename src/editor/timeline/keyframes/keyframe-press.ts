import type { PointerEvent } from 'react'
import { isCommandPress } from '../../kit/platform.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { TimeDragHandle } from '../time-drag.ts'
import { createKeyframeDrag } from './keyframe-drag.ts'
import { isKeyframeSelected } from '../../state/properties/keyframe-set.ts'

type Keys = Pick<PointerEvent, 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>

/** What happens when the press ends where it began. */
function clickOf(ref: KeyframeRef, keys: Keys, replaces: boolean, isSelected: boolean): (() => void) | undefined {
  const { selectedKeyframes, applyEasingPreset, selectKeyframes } = editorStore.getState()
  if (!isSelected) return undefined
  const isCommand = (keys.ctrlKey || keys.metaKey) && !keys.shiftKey && !keys.altKey
  if (isCommand) return () => applyEasingPreset(selectedKeyframes, 'linear')
  return replaces && selectedKeyframes.length > 1 ? () => selectKeyframes([ref], false, true) : undefined
}

/**
 * A press on a keyframe: selects it, or with Shift takes it into the selection or out of it. A drag then moves what is
 * selected; with Alt it moves copies, with Ctrl it stretches the selection by its first or last keyframe.
 */
export function pressKeyframe(event: PointerEvent, ref: KeyframeRef, drag: TimeDragHandle): void {
  const { selectedKeyframes, selectKeyframes } = editorStore.getState()
  const isSelected = isKeyframeSelected(selectedKeyframes, ref)
  const scales = !event.altKey && isCommandPress(event)
  const replaces = !event.shiftKey || event.altKey || scales
  const click = clickOf(ref, event, replaces, isSelected)
  if (!replaces) selectKeyframes([ref], true)
  else if (!isSelected) selectKeyframes([ref], false, true)
  if (!replaces && isSelected) return
  const moving = createKeyframeDrag(ref, { scales, copies: event.altKey })
  drag.begin(event, {
    threshold: 3,
    onStart: moving.start,
    apply: moving.apply,
    onEnd({ hasMoved, isCancelled }) {
      if (hasMoved) moving.end(isCancelled)
      else if (!isCancelled) click?.()
    },
  })
}
