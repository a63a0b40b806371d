import { expect, it } from 'vitest'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { createKeyframeDrag } from './keyframe-drag.ts'

const PATH = 'transform.rotation'
const how = { isSnapping: false, pxPerSec: 100 }

it('a keyframe that is dragged past another one and back leaves the curve as it was', () => {
  const layer = testLayer('shape', 'a')
  const keyframes: Keyframe<number>[] = [
    { id: 'from', time: 0, value: 0, easing: 'bezier', outHandle: { x: 0.33, y: 0 } },
    { id: 'to', time: 1, value: 100, easing: 'bezier', inHandle: { x: 0.5, y: 1.6 } },
  ]
  openTestComp([{ ...layer, transform: { ...layer.transform, rotation: { value: 0, keyframes } } }])
  // An overshoot that is cut in two has handles that reach far beyond the small change to its end.
  actions.addOrUpdateKeyframe('a', PATH, 0.6)
  const before = layerNamed('a').transform.rotation.keyframes
  for (const copies of [false, true]) {
    const from = { layerId: 'a', path: PATH, kfId: 'from' }
    actions.selectKeyframes([from])
    const drag = createKeyframeDrag(from, { scales: false, copies })
    drag.start()
    drag.apply(0.8, how)
    const after = layerNamed('a').transform.rotation.keyframes
    expect(after.at(-1)!.inHandle!.y).toBeGreaterThan(-1)
    expect(after.at(-1)!.inHandle!.y).toBeLessThan(2)
    drag.apply(0, how)
    drag.end(false)
    expect(layerNamed('a').transform.rotation.keyframes).toEqual(
      before.map((key) => ({ ...key, id: expect.any(String) })),
    )
  }
})

it('values that are dragged past each other and back keep the shape of their curve', () => {
  const layer = testLayer('shape', 'a')
  const keyframes: Keyframe<number>[] = [
    { id: 'from', time: 0, value: 0, easing: 'bezier', outHandle: { x: 0.33, y: -1.5 } },
    { id: 'to', time: 1, value: 100, easing: 'bezier', inHandle: { x: 0.5, y: 2.5 } },
  ]
  openTestComp([{ ...layer, transform: { ...layer.transform, rotation: { value: 0, keyframes } } }])
  const from = { layerId: 'a', path: PATH, kfId: 'from' }
  actions.selectKeyframes([from])
  const drag = createKeyframeDrag(from, { scales: false, copies: false })
  drag.start()
  for (const value of [100, 150, 0]) drag.apply(0, how, () => actions.setKeyframeValues([{ ...from, value }]))
  drag.end(false)
  expect(layerNamed('a').transform.rotation.keyframes).toEqual(keyframes)
})

it('keyframes between two frames are where they were when a stretch is taken back', () => {
  const layer = testLayer('shape', 'a')
  const keyframes = [0.01, 0.03, 0.51, 1.01].map((time, index): Keyframe<number> => {
    return { id: `k${index}`, time, value: index, easing: 'linear' }
  })
  openTestComp([{ ...layer, transform: { ...layer.transform, rotation: { value: 0, keyframes } } }])
  const refs = keyframes.map(({ id }) => ({ layerId: 'a', path: PATH, kfId: id }))
  actions.selectKeyframes(refs)
  const drag = createKeyframeDrag(refs.at(-1)!, { scales: true, copies: false })
  drag.start()
  for (const way of [1, 0]) drag.apply(way, how)
  drag.end(false)
  expect(layerNamed('a').transform.rotation.keyframes).toEqual(keyframes)
})
