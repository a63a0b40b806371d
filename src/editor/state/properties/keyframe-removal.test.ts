import { expect, it } from 'vitest'
import { interpolateKeyframesForPath } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { AnimatedProperty, Keyframe } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { getPropertyAtPath } from './property-access.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const STRONG = { easing: 'bezier', inHandle: { x: 0.2, y: 1 }, outHandle: { x: 0.8, y: 0 } } as const
const STRONGEST = { easing: 'bezier', inHandle: { x: 0.1, y: 1 }, outHandle: { x: 0.9, y: 0 } } as const
const OVERSHOOT = { ...STRONG, inHandle: { x: 0.5, y: 1.6 } }
const BEND = { spatialIn: { x: -150, y: 60 }, spatialOut: { x: 120, y: -240 } }

it.each<[string, string, PropertyValue, PropertyValue, Partial<Keyframe>]>([
  ['a strong ease', 'transform.rotation', 0, 100, STRONG],
  ['an ease with a standstill in its middle', 'transform.rotation', 0, 100, STRONGEST],
  ['an overshoot', 'transform.rotation', 0, 100, OVERSHOOT],
  ['an eased turn', 'transform.orientation', { x: 10, y: 170, z: 0 }, { x: -50, y: -80, z: 30 }, STRONG],
  ['an eased straight way', 'transform.position', { x: 0, y: 0 }, { x: 300, y: 100 }, STRONG],
  ['a curved way', 'transform.position', { x: 0, y: 0 }, { x: 300, y: 100 }, { easing: 'linear', ...BEND }],
  ['an eased curved way', 'transform.position', { x: 0, y: 0 }, { x: 300, y: 100 }, { ...STRONG, ...BEND }],
  ['an overshooting curved way', 'transform.position', { x: 0, y: 0 }, { x: 300, y: 100 }, { ...OVERSHOOT, ...BEND }],
])('%s is as before when the keyframes that were added to it are removed', (_, path, from, to, shape) => {
  openTestComp([testLayer('shape', 'a')])
  if (path === 'transform.orientation') actions.setLayersThreeD(['a'], true)
  const property = () => getPropertyAtPath(layerNamed('a'), path)!
  actions.updateLayer('a', (layer) => {
    const keyframes = [from, to].map((value, time) => ({ id: `k${time}`, time, easing: 'linear', value, ...shape }))
    Object.assign(getPropertyAtPath(layer, path)!, { keyframes })
  })
  const numbersOf = (animated: AnimatedProperty) =>
    Array.from({ length: 40 }, (__, step) => interpolateKeyframesForPath(animated, step / 39, path)).flatMap((value) =>
      typeof value === 'number' ? value : (Object.values(value) as number[]),
    )
  const before = numbersOf(property())
  for (const time of [0.24, 0.4, 0.8]) actions.addOrUpdateKeyframe('a', path, time)
  const added = property().keyframes.slice(1, -1)
  expect(added).toHaveLength(3)
  actions.removeKeyframes(added.map(({ id }) => ({ layerId: 'a', path, kfId: id })))
  numbersOf(property()).forEach((number, index) => expect(Math.abs(number - before[index]!)).toBeLessThan(0.1))
})
