import { isAudioOnlyEffect } from '../../document/effects/effect-definitions.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { mediumOf } from '../../document/records/value-predicates.ts'

/** In seconds. */
const SAME_TIME = 1e-6

const namesByStack = new WeakMap<readonly Layer[], ReadonlyMap<string, string>>()

/**
 * What the voice of a layer is called: by the layer, or by the first of the pieces that it goes on from. A cut that nothing
 * was changed at isn't heard then, though some effects hold sound back for a while.
 */
export function voiceNameOf({ id }: Layer, layers: readonly Layer[]): string {
  let names = namesByStack.get(layers)
  if (!names) namesByStack.set(layers, (names = nameVoices(layers)))
  return names.get(id) ?? id
}

function nameVoices(layers: readonly Layer[]): ReadonlyMap<string, string> {
  const names = new Map<string, string>()
  const ended: Layer[] = []
  const pieces = layers.filter(({ cutGroup, audio }) => cutGroup && audio !== false)
  for (const piece of pieces.toSorted((a, b) => a.inPoint - b.inPoint)) {
    const index = ended.findIndex((other) => goesOnIn(other, piece))
    // No two go on from the same one, as they are heard at the same time.
    const [before] = index < 0 ? [] : ended.splice(index, 1)
    if (before) names.set(piece.id, names.get(before.id) ?? before.id)
    ended.push(piece)
  }
  return names
}

function goesOnIn(before: Layer, piece: Layer): boolean {
  if (before.cutGroup !== piece.cutGroup || Math.abs(piece.inPoint - before.outPoint) > SAME_TIME) return false
  const [{ start, ...sound }, { start: nextStart, ...next }] = [soundOf(before), soundOf(piece)]
  const isSamePlace = Math.abs(start - before.inPoint - (nextStart - piece.inPoint)) < SAME_TIME
  return (isSamePlace || next.timeRemap !== undefined) && JSON.stringify(sound) === JSON.stringify(next)
}

/** All that is heard of a layer, and where in its source it starts. */
function soundOf(layer: Layer) {
  const medium = mediumOf(layer)
  const nested = layer.props.type === 'precomp' ? layer.props.precomp : null
  const { volume, bass, treble, timeRemap } = medium ?? nested ?? {}
  const effects = layer.effects.flatMap(({ effectId, enabled, params }) =>
    enabled && isAudioOnlyEffect(effectId) ? [{ effectId, params }] : [],
  )
  const source = medium?.assetId ?? nested?.compId
  return { start: medium?.startTime ?? nested?.timeOffset ?? 0, source, volume, bass, treble, timeRemap, effects }
}
