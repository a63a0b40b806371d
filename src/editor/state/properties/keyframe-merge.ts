import { generateId } from '../../../base/ids.ts'
import type { Layer, TextProps } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { pruneStyleSnapshots } from '../../../document/text/style-snapshots.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { KEY_TIME_TOLERANCE, keyedTextOf } from './property-access.ts'
import { halfFrame } from './shown-keyframe.ts'

/** Without those that are shown on the same frames as the added ones. */
function withoutTwins(present: readonly Keyframe[], added: readonly Keyframe[]): Keyframe[] {
  const reach = Math.max(KEY_TIME_TOLERANCE, halfFrame() - KEY_TIME_TOLERANCE)
  let next = 0
  return present.filter(({ time }) => {
    while (next < added.length && added[next]!.time < time - reach) next++
    return !(added[next] && added[next]!.time <= time + reach)
  })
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
  property.keyframes = [...(keepsTwins ? present : withoutTwins(present, added)), ...added].sort(
    (a, b) => a.time - b.time,
  )
  const text = keyedTextOf(layer, path)
  if (!text) return
  const styles = plainRecord(text.styleStates) ?? {}
  const copied = copies.flatMap(({ source, copy, style = styles[source.id] }) =>
    style ? [[copy.id, copyRecord(style)] as const] : [],
  )
  if (copied.length > 0) text.styleStates = { ...styles, ...Object.fromEntries(copied) }
  pruneStyleSnapshots(text)
}
