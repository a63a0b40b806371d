import { expect, it } from 'vitest'
import { createComposition } from '../../document/layers/layer-factory.ts'
import { CUSTOM_RESOLUTION, outputFrameCount } from '../../preview/export/render-settings.ts'
import { effectiveRange, openingForm, outputSize, settingsErrorOf, storedSettings } from './export-form.ts'

const subject = { comp: createComposition({ width: 321, height: 181, fps: 30, duration: 50 / 30 }), workArea: null }
const form = openingForm(subject, {}, '')

it.each([
  [0, 0.666667, 20],
  [0.333333, 0.666667, 10],
  [0, 1.666667, 50],
  [0, 0.67, 21],
])('renders from %f s to %f s as %i frames', (rangeStart, rangeEnd, count) => {
  const custom = { ...form, rangeMode: 'custom' as const, rangeStart, rangeEnd }
  expect([outputFrameCount(effectiveRange(custom, subject), 30), settingsErrorOf(custom, subject)]).toEqual([
    count,
    null,
  ])
})

it.each([
  [10, 59.94, 599],
  [30, 29.97, 899],
  [10, 23.976, 240],
])(
  'renders %d s at %d fps as the %i frames of the timeline, and sound alone at full length',
  (duration, fps, count) => {
    const whole = { comp: createComposition({ fps, duration }), workArea: { start: 0, end: duration } }
    for (const rangeMode of ['full', 'work-area'] as const) {
      expect(outputFrameCount(effectiveRange({ ...form, rangeMode }, whole), fps)).toBe(count)
    }
    expect(effectiveRange({ ...form, mode: 'audio' }, whole).end).toBe(duration)
  },
)

it('gives the full size even sides for a video only', () => {
  expect(outputSize(form, subject.comp)).toEqual({ width: 322, height: 182 })
  expect(outputSize({ ...form, format: 'png' }, subject.comp)).toEqual({ width: 321, height: 181 })
})

it.each([
  ['a wide film', 1920, 1080, [1280, 720]],
  ['an upright one', 1080, 1920, [720, 1280]],
  ['a square', 1080, 1080, [720, 720]],
  ['one with an odd side', 1919, 1080, [1280, 720]],
])('fits the own size of the last render to %s, unless its sides are unlinked', (_name, width, height, size) => {
  const stored = { resIdx: CUSTOM_RESOLUTION, customWidth: 1280, customHeight: 720 }
  const comp = createComposition({ width, height })
  const opened = (aspectLocked: boolean) => openingForm({ comp, workArea: null }, { ...stored, aspectLocked }, '')
  expect(Object.values(outputSize(opened(true), comp))).toEqual(size)
  expect(Object.values(outputSize(opened(false), comp))).toEqual([1280, 720])
})

it('opens with the size of a composition that has nothing in common with the one whose size was set', () => {
  const resIdx = CUSTOM_RESOLUTION
  const film = { comp: createComposition({ width: 1920, height: 1080 }), workArea: null }
  const stored = storedSettings({ ...openingForm(film, {}, ''), resIdx, customWidth: 640, customHeight: 360 }, film)
  const sizeFor = (width: number, height: number) => {
    const comp = createComposition({ width, height })
    return Object.values(outputSize(openingForm({ comp, workArea: null }, stored, ''), comp))
  }
  expect(sizeFor(3840, 256)).toEqual([3840, 256])
  expect(sizeFor(1080, 1920)).toEqual([360, 640])
  expect(sizeFor(1280, 720)).toEqual([640, 360])
})
