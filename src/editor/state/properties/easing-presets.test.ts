import { expect, it } from 'vitest'
import type { Keyframe } from '../../../document/records/property-types.ts'
import {
  applyEasingPresetToKeyframe,
  applyEasingToKeyframe,
  detectEasingPreset,
  EASING_PRESETS,
  runEasingSides,
  selectedKeyframeRuns,
} from './easing-presets.ts'

const key = (members: Partial<Keyframe> = {}): Keyframe => ({
  id: 'k',
  time: 0,
  value: 1,
  easing: 'linear',
  ...members,
})
const eased = { easing: 'bezier', inHandle: { x: 0.67, y: 1 }, outHandle: { x: 0.33, y: 0 } } as const

it('shows each preset as what was applied', () => {
  for (const preset of EASING_PRESETS) {
    const changed = key({ ...eased, customEase: true, handleMode: 'aligned' })
    applyEasingPresetToKeyframe(changed, preset)
    expect(detectEasingPreset(changed)).toBe(preset)
  }
})

it('leaves the side alone that is not given, with the timing of its channels', () => {
  const straightened = key({ ...eased, channelHandles: { x: { inHandle: { x: 0, y: 0 } }, y: eased } })
  applyEasingPresetToKeyframe(straightened, 'linear', { in: true, out: false })
  expect(straightened).toMatchObject({ easing: 'bezier', outHandle: eased.outHandle })
  expect(straightened.channelHandles).toEqual({ y: { outHandle: eased.outHandle } })
  const held = key({ easing: 'hold' })
  applyEasingPresetToKeyframe(held, 'ease-in', { in: true, out: false })
  expect(held).toEqual(key({ easing: 'hold' }))
})

it('keeps curves that were shaped by hand, also straight ones', () => {
  const shaped = key()
  const straight = { inHandle: { x: 0.66, y: 0.67 }, outHandle: { x: 0.34, y: 0.35 } }
  applyEasingToKeyframe(shaped, { in: true, out: true }, straight, true)
  expect(shaped).toEqual(key({ easing: 'bezier', ...straight, customEase: true }))
  applyEasingToKeyframe(shaped, { in: true, out: true }, straight)
  expect(shaped).toEqual(key())
})

it('eases what lies between selected neighbours', () => {
  const keyframes = ['a', 'b', 'c', 'd', 'e'].map((id) => key({ id }))
  expect(selectedKeyframeRuns(keyframes, new Set(['a', 'b', 'c', 'e']))).toEqual([[0, 1, 2], [4]])
  expect([0, 1, 2].map((position) => runEasingSides(position, 3))).toEqual([
    { in: false, out: true },
    { in: true, out: true },
    { in: true, out: false },
  ])
  expect(runEasingSides(0, 1)).toEqual({ in: true, out: true })
})
