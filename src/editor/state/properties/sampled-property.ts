import { generateId } from '../../../base/ids.ts'
import { isSameValue } from '../../../base/same-value.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { AnimatedProperty, Easing } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { copyRecord } from '../working-copy.ts'

/** A keyframe for each of at least one sample. */
export function keyedProperty<Sample extends { time: number }, Value extends PropertyValue>(
  samples: readonly Sample[],
  read: (sample: Sample) => Value,
  easing: Easing = 'linear',
): AnimatedProperty<Value> {
  const keyframes = samples.map((sample) => ({ id: generateId('kf'), time: sample.time, value: read(sample), easing }))
  return { value: read(samples[0]!), keyframes }
}

/** What `read` answers on every frame of a composition, with keyframes only where that changes. */
export function sampledProperty<Value extends PropertyValue>(
  { duration, fps }: Composition,
  read: (time: number) => Value,
  easing: Easing = 'linear',
): AnimatedProperty<Value> {
  const values = Array.from({ length: Math.ceil(duration * fps) + 1 }, (_, frame) => read(frame / fps))
  const changes = values.flatMap((value, frame) => {
    const isSteady = [frame - 1, frame + 1].every((other) => isSameValue(values[other] ?? value, value))
    return isSteady ? [] : { time: frame / fps, value }
  })
  if (changes.length === 0) return { value: copyRecord(values[0]!), keyframes: [] }
  return keyedProperty(changes, ({ value }) => copyRecord(value), easing)
}
