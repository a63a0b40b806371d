import { generateId } from '../../../base/ids.ts'
import type { Layer, TextProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { pruneStyleSnapshots } from '../../../document/text/style-snapshots.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { arrangeKeyframes } from './handle-reach.ts'
import { KEY_TIME_TOLERANCE, keyedTextOf } from './property-access.ts'
import { halfFrame } from './shown-keyframe.ts'

/** How near keyframes are that their row shows on one frame. */
export const frameReach = () => Math.max(KEY_TIME_TOLERANCE, halfFrame() - KEY_TIME_TOLERANCE)

/** Without those that are shown on the same frames as the added ones. */
function withoutTwins(present: readonly Keyframe[], added: readonly Keyframe[]): Keyframe[] {
  const reach = frameReach()
  let next = 0
  return present.filter(({ time }) => {
    while (next < added.length && added[next]!.time < time - reach) next++
    return !(added[next] && added[next]!.time <= time + reach)
  })
}

/**
 * The keyframes that give way to moved ones of their property: others at the same times, or within `reach` of them, and
 * all but the last of moved ones that meet.
 */
export function coveredKeyframes(
  keyframes: readonly Keyframe[],
  movedIds: ReadonlySet<string>,
  reach = KEY_TIME_TOLERANCE,
): Keyframe[] {
  function hasMovedBeside(index: number, step: 1 | -1, distance: number): boolean {
    const { time } = keyframes[index]!
    for (let other = index + step; keyframes[other]; other += step) {
      if (Math.abs(keyframes[other]!.time - time) > distance) return false
      if (movedIds.has(keyframes[other]!.id)) return true
    }
    return false
  }
  return keyframes.filter(({ id }, index) =>
    movedIds.has(id)
      ? hasMovedBeside(index, 1, KEY_TIME_TOLERANCE)
      : hasMovedBeside(index, -1, reach) || hasMovedBeside(index, 1, reach),
  )
}

interface KeyframeCopy {
  source: Keyframe
  copy: Keyframe
  /** For a source that is no longer in the text that gets the copy. */
  style?: NonNullable<TextProps['styleStates']>[string]
}

export function copyKeyframe(source: Keyframe, time: number): KeyframeCopy {
  return { source, copy: { ...copyRecord(source), id: generateId('kf'), time } }
}

/**
 * Puts copies of keyframes into a property, in place of those at the same times unless these are to stay. Copies of
 * text take the styles of their sources along.
 */
export function addKeyframeCopies(
  layer: Layer,
  path: string,
  property: AnimatedProperty,
  copies: readonly KeyframeCopy[],
  keepsTwins = false,
): void {
  const present = plainRecord(property.keyframes)
  const added = copies.map(({ copy }) => copy).sort((a, b) => a.time - b.time)
  const keyframes = keepsTwins
    ? [...present, ...added]
    : arrangeKeyframes(added, [...withoutTwins(present, added), ...added])
  property.keyframes = arrangeKeyframes(present, keyframes)
  const text = keyedTextOf(layer, path)
  if (!text) return
  const styles = plainRecord(text.styleStates) ?? {}
  const copied = copies.flatMap(({ source, copy, style = styles[source.id] }) =>
    style ? [[copy.id, copyRecord(style)] as const] : [],
  )
  if (copied.length > 0) text.styleStates = { ...styles, ...Object.fromEntries(copied) }
  pruneStyleSnapshots(text)
}
