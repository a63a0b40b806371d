import { expect, it } from 'vitest'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { createComposition, createLayer } from '../../../document/layers/layer-factory.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import { withoutKeyframes } from './gap-handles.ts'
import { insertKeyframeKeepingCurve } from './keyframe-insertion.ts'

it('an overshoot gets no higher when a keyframe beside it is removed', () => {
  const layer = createLayer('shape', createComposition())
  const overshoot: Keyframe<number>[] = [
    { id: 'a', time: 0, value: 90, easing: 'bezier', outHandle: { x: 0.33, y: -1.33 } },
    { id: 'b', time: 1, value: 45, easing: 'bezier', inHandle: { x: 0.67, y: 1 } },
  ]
  const before: AnimatedProperty = { value: 0, keyframes: structuredClone(overshoot) }
  layer.transform.rotation.keyframes = overshoot
  // Nearly as high as the first: from there on, the handle is many times as long as the change.
  const added = insertKeyframeKeepingCurve(layer, 'transform.rotation', 0.51)!
  expect(Math.abs(layer.transform.rotation.keyframes[0]!.outHandle!.y)).toBeGreaterThan(20)
  const keyframes = withoutKeyframes(layer.transform.rotation.keyframes, new Set([added.id]))
  const highest = (property: AnimatedProperty) =>
    Math.max(...Array.from({ length: 50 }, (_unused, step) => interpolateKeyframes(property, step / 50) as number))
  expect(highest(before)).toBeGreaterThan(105)
  expect(highest({ value: 0, keyframes })).toSatisfy((peak: number) => peak > 95 && peak <= highest(before))
})
