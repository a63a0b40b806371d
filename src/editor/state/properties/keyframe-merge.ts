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

/**
 * What stays of a property's keyframes when some of them were moved or added: not others at the same times, or within
 * `reach` of them, and of moved ones that meet the last.
 */
export function withoutCovered(
  keyframes: readonly Keyframe[],
  movedIds: ReadonlySet<string>,
  reach = KEY_TIME_TOLERANCE,
): Keyframe[] {
  const byTime = keyframes.toSorted((a, b) => a.time - b.time)
  function hasMovedBeside(index: number, step: 1 | -1, distance: number): boolean {
    const { time } = byTime[index]!
    for (let other = index + step; byTime[other]; other += step) {
      if (Math.abs(byTime[other]!.time - time) > distance) return false
      if (movedIds.has(byTime[other]!.id)) return true
    }
    return false
  }
  return byTime.filter(({ id }, index) =>
    movedIds.has(id)
      ? !hasMovedBeside(index, 1, KEY_TIME_TOLERANCE)
      : !hasMovedBeside(index, -1, reach) && !hasMovedBeside(index, 1, reach),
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
  const together = [...present, ...added]
  const keyframes = keepsTwins
    ? together
    : arrangeKeyframes(added, withoutCovered(together, new Set(added.map(({ id }) => id)), frameReach()))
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
