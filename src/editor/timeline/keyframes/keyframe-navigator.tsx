/*
 * Renders a small group of buttons that moves the playhead through one property's keyframes and
 * adds or removes the one on the current frame. A store selector turns the panel time and the
 * frame rate into what lies around the playhead, and the buttons take their labels, disabled
 * states and targets from that result. Clicks go back through the actions of the editor store.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { isSameValue } from '../../../base/same-value.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore, type EditorState } from '../../state/editor-store.ts'
import { roundToFrame } from '../../state/time-functions.ts'
import { firstKeyframeFrom } from '../track-span.ts'
import { KeyframeGlyph } from './keyframe-glyph.tsx'
import styles from './keyframes.module.css'

const fpsOf = ({ project }: EditorState) => getActiveComp(project)?.fps ?? 30

interface KeyframesAround {
  /** The id of the keyframe on the frame itself. */
  at: string | null
  previous: number | null
  next: number | null
}

/** What lies around a time; keyframes less than half a frame away count as being there. */
function keyframesAround(keyframes: readonly Keyframe[], time: number, fps: number): KeyframesAround {
  // At 30 fps half is about 0.0167 s. With the time at 1 s and keyframes at 0.5, 1.01 and 2 s, the
  // one at 1.01 s gives the id, previous is 0.5 and next is 2.
  const half = 0.5 / fps
  const first = firstKeyframeFrom(keyframes, time - half)
  const here = keyframes.slice(first, first + 2).find((key) => Math.abs(key.time - time) < half)
  // Passes over everything up to half a frame after the time, so that the Next arrow doesn't lead
  // to a keyframe that already counts as being here.
  let next = first
  while (keyframes[next] && keyframes[next]!.time <= time + half) next++
  return { at: here?.id ?? null, previous: keyframes[first - 1]?.time ?? null, next: keyframes[next]?.time ?? null }
}

interface KeyframeNavigatorProps {
  layerId: string
  path: string
  label: string
  prop: AnimatedProperty
  disabled: boolean
  /** Of the two arrows. */
  arrowClassName?: string
}

/** Goes from keyframe to keyframe of one property, and adds or removes the one at the playhead. */
export function KeyframeNavigator({ layerId, path, label, prop, disabled, arrowClassName }: KeyframeNavigatorProps) {
  const { keyframes } = prop
  // Each run of the selector builds a new object, so results are compared by value: a playhead
  // that moves between the same two keyframes needs no new render.
  const around = useStoreWhenOnScreen(
    (state) => keyframesAround(keyframes, panelTime(state), fpsOf(state)),
    false,
    isSameValue,
  )
  const isOff = useStoreWhenOnScreen(({ isPlaying }) => isPlaying) || disabled
  const verb = around.at === null ? 'Add' : 'Remove'

  function toggle() {
    const state = editorStore.getState()
    if (around.at !== null) return state.removeKeyframe(layerId, path, around.at)
    // The panel time may lie between two frames; a new keyframe goes on the rounded one.
    state.addOrUpdateKeyframe(layerId, path, roundToFrame(panelTime(state), fpsOf(state)))
  }

  const arrow = (name: 'Previous' | 'Next', time: number | null) => (
    <button
      type="button"
      className={classNames(styles.arrow, arrowClassName)}
      aria-label={`${name} ${label} keyframe`}
      title={`${name} ${label} keyframe`}
      disabled={isOff || time === null}
      onClick={() => time !== null && editorStore.getState().setTime(time)}
    >
      {name === 'Previous' ? <ChevronLeft aria-hidden /> : <ChevronRight aria-hidden />}
    </button>
  )
  // The middle button stays disabled while the property has no keyframes, so the first one can't
  // be made from here.
  return (
    <span {...keepPointerEvents} role="group" aria-label={`${label} keyframes`} className={styles.navigator}>
      {arrow('Previous', around.previous)}
      <button
        type="button"
        className={styles.keyToggle}
        aria-label={`${verb} ${label} keyframe at playhead`}
        title={`${verb} keyframe at playhead`}
        data-on-key={around.at === null ? undefined : ''}
        disabled={isOff || keyframes.length === 0}
        onClick={toggle}
      >
        <KeyframeGlyph preset="linear" />
      </button>
      {arrow('Next', around.next)}
    </span>
  )
}
