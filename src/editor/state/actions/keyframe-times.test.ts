import { beforeEach, expect, it } from 'vitest'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { editorStore } from '../editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const path = 'transform.opacity'
const refs = (...ids: string[]) => ids.map((kfId) => ({ layerId: 'a', path, kfId }))
const moves = (times: Record<string, number>) =>
  Object.entries(times).map(([kfId, time]) => ({ layerId: 'a', path, kfId, time }))
const keyframes = () => layerNamed('a').transform.opacity.keyframes
const times = () => Object.fromEntries(keyframes().map(({ id, time }) => [id, time]))

/** Keyframes at whole seconds, named k0, k1 and so on. */
function open(count: number, members: Partial<Keyframe<number>> = {}, fps = 30) {
  const layer = testLayer('shape', 'a')
  layer.transform.opacity.keyframes = Array.from({ length: count }, (_, time) => ({
    id: `k${time}`,
    time,
    value: time * 10,
    easing: 'linear' as const,
    ...members,
  }))
  openTestComp([layer], { fps })
}

beforeEach(() => open(4))

it('keeps moved keyframes on frames of their own', () => {
  actions.setKeyframeTimes(moves({ k0: 1, k1: 1.01 }))
  expect(times()).toMatchObject({ k0: 1, k1: 31 / 30, k2: 2 })
  actions.setKeyframeTimes(moves({ k0: 1, k1: 1.503, k2: Number.NaN }))
  expect(times()).toMatchObject({ k0: 1, k1: 1.503, k2: 2 })
})

it('removes what keyframes were dropped on, as part of the drag', () => {
  actions.setKeyframeTimes(moves({ k0: 2 }))
  expect(keyframes()).toHaveLength(4)
  editorStore.setState({ selectedKeyframes: refs('k0', 'k2') })
  actions.resolveKeyframeOverlaps(refs('k0'))
  expect(Object.keys(times())).toEqual(['k1', 'k0', 'k3'])
  expect(editorStore.getState().selectedKeyframes).toEqual(refs('k0'))
  actions.undo()
  expect(Object.keys(times())).toEqual(['k0', 'k1', 'k2', 'k3'])
})

it('scales each time from the start of the drag, so that dropped keyframes come back', () => {
  editorStore.setState({ selectedKeyframes: refs('k0', 'k1', 'k2') })
  const capture = actions.captureKeyframeScale(refs('k0', 'k1', 'k2'))
  actions.previewKeyframeScale(capture, moves({ k0: 0, k1: 1.5, k2: 3 }))
  expect(times()).toEqual({ k0: 0, k1: 1.5, k2: 3 })
  actions.previewKeyframeScale(capture, moves({ k0: 0, k1: 0.01, k2: 0.011 }))
  expect(times()).toEqual({ k2: 0, k3: 3 })
  expect(editorStore.getState().selectedKeyframes).toEqual(refs('k2'))
  actions.previewKeyframeScale(capture, [])
  expect(times()).toEqual({ k0: 0, k1: 1, k2: 2, k3: 3 })
  expect(editorStore.getState().selectedKeyframes).toEqual(refs('k0', 'k1', 'k2'))
})

it('brings back what shares a frame with a selected keyframe when the drag is back at its start', () => {
  actions.setKeyframeTimes(moves({ k3: 1.01 }))
  const before = keyframes()
  const capture = actions.captureKeyframeScale(refs('k0', 'k1', 'k2'))
  actions.previewKeyframeScale(capture, moves({ k0: 0, k1: 0.5, k2: 1 }))
  expect(times()).toEqual({ k0: 0, k1: 0.5, k2: 1 })
  actions.previewKeyframeScale(capture, moves({ k0: 0, k1: 1, k2: 2 }))
  expect(keyframes()).toEqual(before)
})

it.each<[string, number, number[], number[], number?]>([
  ['a step', 0.9, [0, 25, 26, 80], [0, 22, 23, 72]],
  ['a flash', 0.9, [0, 24, 25, 26, 80], [0, 21, 22, 23, 72]],
  ['a step at its start', 0.4, [0, 1, 50, 51], [0, 1, 19, 20]],
  ['a long run, but for one', 0.8, [0, 21, 22, 23, 24, 25, 26, 27, 28, 80], [0, 16, 17, 18, 19, 20, 21, 22, 23, 64]],
  ['what is not selected', 0.4, [0, 20, 40, 41, 80], [0, 8, 15, 16, 17, 32], 15],
])('keeps %s when the animation gets faster', (_case, factor, before, after, unselected) => {
  const fps = 24
  const frames = [...before, unselected ?? []].flat()
  open(frames.length, {}, fps)
  actions.setKeyframeTimes(moves(Object.fromEntries(frames.map((frame, index) => [`k${index}`, frame / fps]))))
  const selected = before.map((_, index) => `k${index}`)
  const capture = actions.captureKeyframeScale(refs(...selected))
  const faster = before.map((frame, index) => [selected[index]!, Math.round(frame * factor) / fps])
  actions.previewKeyframeScale(capture, moves(Object.fromEntries(faster)))
  expect(keyframes().map(({ time }) => Math.round(time * fps))).toEqual(after)
})

it('mirrors keyframes in time, with their curves', () => {
  open(4, { easing: 'bezier', outHandle: { x: 0.2, y: 0.1 } })
  actions.reverseKeyframeTimes(refs('k0', 'k2'))
  expect(times()).toEqual({ k0: 2, k1: 1, k2: 0, k3: 3 })
  expect(keyframes()[0]).toEqual({
    id: 'k2',
    time: 0,
    value: 20,
    easing: 'bezier',
    inHandle: { x: 0.8, y: 0.9 },
    outHandle: { x: expect.closeTo(0.33), y: 0 },
  })
  expect(keyframes()[1]).not.toHaveProperty('inHandle')
})

it.each(['easy-ease', 'linear'] as const)('leaves steps and curves where they were when it mirrors: %s', (last) => {
  const property = () => layerNamed('a').transform.opacity
  actions.applyEasingPreset(refs('k0'), 'hold')
  actions.applyEasingPreset(refs('k1'), 'easy-ease')
  actions.applyEasingPreset(refs('k2'), last)
  const before = property()
  actions.reverseKeyframeTimes(refs('k0', 'k1', 'k2'))
  expect(keyframes().map(({ easing }) => easing)).toEqual(['bezier', 'hold', 'linear', 'linear'])
  expect(interpolateKeyframes(property(), 0.3)).toBeCloseTo(interpolateKeyframes(before, 1.7), 9)
})

it('keeps keyframes of which there are more than frames, moved or beside those that are scaled', () => {
  open(6, {}, 0.5)
  const capture = actions.captureKeyframeScale(refs('k0', 'k5'))
  actions.previewKeyframeScale(capture, moves({ k0: 0, k5: 6 }))
  expect(times()).toEqual({ k0: 0, k1: 1, k2: 2, k3: 3, k4: 4, k5: 6 })
  actions.setKeyframeTimes(moves({ k0: 2, k1: 3, k2: 4, k3: 5, k4: 6, k5: 8 }))
  expect(times()).toEqual({ k0: 2, k1: 3, k2: 4, k3: 5, k4: 6, k5: 8 })
})

it('keeps values and curves within the limits of the property', () => {
  actions.setKeyframeValues(refs('k1').map((ref) => ({ ...ref, value: 250 })))
  expect(keyframes()[1]?.value).toBe(100)
  actions.setKeyframeEasing('a', path, ['k1'], 'bezier', { inHandle: { x: 0.5, y: 3 } }, { custom: true })
  expect(keyframes()[1]).toMatchObject({ easing: 'bezier', customEase: true })
  expect(keyframes()[1]!.inHandle!.y).toBeLessThan(1.5)
})

it('eases between selected neighbours and leaves what leads to them', () => {
  actions.applyEasingPreset(refs('k1', 'k2'), 'easy-ease')
  expect(keyframes().map(({ easing }) => easing)).toEqual(['linear', 'bezier', 'bezier', 'linear'])
  expect(keyframes()[1]?.inHandle?.y).toBeCloseTo(2 / 3)
  expect(keyframes()[2]?.inHandle).toEqual({ x: 0.67, y: 1 })
  actions.applyEasingPreset(refs('k1', 'k2'), 'linear')
  expect(keyframes().map(({ easing }) => easing)).toEqual(['linear', 'linear', 'linear', 'linear'])
})

it('leaves no step behind the last keyframe when the steps before it are eased', () => {
  const all = refs('k0', 'k1', 'k2', 'k3')
  actions.applyEasingPreset(all, 'hold')
  actions.applyEasingPreset(all.slice(0, 2), 'linear')
  expect(keyframes().map(({ easing }) => easing)).toEqual(['linear', 'hold', 'hold', 'hold'])
  actions.applyEasingPreset(all, 'linear')
  expect(keyframes().map(({ easing }) => easing)).toEqual(['linear', 'linear', 'linear', 'linear'])
})

it('shapes one axis alone while the axes of a scale are separated', () => {
  const scale = 'transform.scale'
  actions.toggleStopwatch('a', scale, 0)
  const [key] = layerNamed('a').transform.scale.keyframes
  const easeX = () => actions.setKeyframeEasing('a', scale, [key!.id], 'bezier', {}, { channel: 'x' })
  easeX()
  expect(layerNamed('a').transform.scale.keyframes[0]).not.toHaveProperty('channelHandles')
  actions.toggleScaleLink('a')
  easeX()
  expect(layerNamed('a').transform.scale.keyframes[0]).toMatchObject({ channelHandles: { x: { inHandle: { y: 1 } } } })
})
