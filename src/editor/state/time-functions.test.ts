import { expect, it } from 'vitest'
import { lastFrameTime } from '../../document/evaluation/frame-index.ts'
import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { mapTimeBetweenComps } from './nested-time.ts'
import {
  formatTimecode,
  formatTimeLabel,
  parseTimecode,
  rulerStep,
  rulerUnit,
  snapToCompFrame,
  snapToRulerStep,
} from './time-functions.ts'

it.each([
  [3.5, 24, '0:00:03:12'],
  [61, 120, '0:01:01:000'],
  [59.999, 30, '0:01:00:00'],
  [3600, 29.97, '0:59:56:12'],
  [7384.5, 24, '2:03:04:12'],
])('writes %f s at %f fps as %s and reads it back', (time, fps, text) => {
  expect(formatTimecode(time, fps)).toBe(text)
  expect(parseTimecode(text, fps)).toBeCloseTo(time, 2)
})

it('writes times before the start with a sign', () => {
  expect(formatTimecode(-62.5, 24)).toBe('-0:01:02:12')
  expect(formatTimecode(-0.001, 24)).toBe('0:00:00:00')
})

it.each([
  ['12', 24, 0.5],
  ['1:00', 24, 1],
  [' 1.12 ', 24, 1.5],
  ['1;2;3;4', 25, 3723.16],
  ['-1', 24, null],
  ['', 24, null],
  ['1:x', 24, null],
])('reads "%s" from the right', (text, fps, time) => {
  expect(parseTimecode(text, fps)).toBe(time)
})

it('knows the last frame and the nearest one', () => {
  expect([lastFrameTime(10, 30), lastFrameTime(0, 30)]).toEqual([299 / 30, 0])
  const comp = { fps: 24, duration: 2 }
  expect([1.234, 9, Number.NaN].map((time) => snapToCompFrame(comp, time))).toEqual([1.25, 2, 0])
})

it('keeps the ticks of the ruler apart, and names them by what is visible', () => {
  expect([rulerStep(1000, 30), rulerStep(10, 30), rulerStep(0.1, 30)]).toEqual([2 / 30, 5, 600])
  expect(rulerStep(0.01, 30)).toBe(7200)
  expect([1000, 300, 150, 41].map((pxPerSec) => rulerStep(pxPerSec, 25))).toEqual([1 / 25, 4 / 25, 8 / 25, 1])
  expect([rulerStep(96, 30), rulerStep(100, 30)]).toEqual([15 / 30, 12 / 30])
  expect([rulerUnit(0.5, 9, 30), rulerUnit(1, 60, 30), rulerUnit(5, 61, 30), rulerUnit(60, 999, 30)]).toEqual([
    'frames',
    'seconds',
    'minutesSeconds',
    'minutes',
  ])
  expect([formatTimeLabel(90, 'minutesSeconds', 30), formatTimeLabel(1.5, 'seconds', 30)]).toEqual(['1:30s', '1.5s'])
  expect(snapToRulerStep(0.3000001, 1000, 10, 20)).toBe(0.3)
})

it('finds the same moment in a nested composition and around it', () => {
  const inner = { ...createComposition({ duration: 20 }), id: 'inner' }
  const nest = (members: Partial<Layer>): Layer => ({
    ...createLayer('precomp', inner, { compId: 'inner' }),
    ...members,
  })
  const outer = (layer: Layer) => ({ ...createComposition({ duration: 20 }), id: 'outer', layers: [layer] })
  const map = (layer: Layer, from: string, to: string, time: number) =>
    mapTimeBetweenComps([inner, outer(layer)], from, to, time)
  const placed = nest({ inPoint: 5 })
  expect([map(placed, 'inner', 'outer', 2), map(placed, 'outer', 'inner', 7)]).toEqual([7, 2])
  expect(map(nest({ inPoint: 3, outPoint: 4 }), 'inner', 'outer', 10)).toBe(4)
  expect([map(placed, 'inner', 'inner', 1), map(placed, 'outer', 'other', 1)]).toEqual([null, null])
  const reversed = nest({})
  if (reversed.props.type !== 'precomp') return
  reversed.props.precomp.timeRemap = {
    ...staticProperty(0),
    keyframes: [
      { id: 'a', time: 0, value: 10, easing: 'linear' },
      { id: 'b', time: 10, value: 0, easing: 'linear' },
    ],
  }
  expect(map(reversed, 'inner', 'outer', 4)).toBeCloseTo(6, 6)
  reversed.props.precomp.timeRemap = staticProperty(inner.duration)
  expect(map(reversed, 'outer', 'inner', 3)).toBe(lastFrameTime(inner.duration, inner.fps))
})

it('comes back to the round or the use of a scene at which it was left', () => {
  const scene = { ...createComposition({ duration: 10 }), id: 'scene' }
  const use = (inPoint: number, outPoint: number) => {
    return { ...createLayer('precomp', scene, { compId: 'scene' }), inPoint, outPoint }
  }
  const loop = use(0, 5000)
  if (loop.props.type !== 'precomp') return
  loop.props.precomp.timeRemap = {
    value: 0,
    keyframes: [
      { id: 'a', time: 0, value: 0, easing: 'linear' },
      { id: 'b', time: 10, value: 10, easing: 'linear' },
    ],
    modifiers: [{ id: 'loop', type: 'loop', loopType: 'cycle', direction: 'out' }],
  }
  const play = { ...createComposition({ duration: 5400 }), id: 'play' }
  const back = (layers: Layer[], time: number, leftAt: number) =>
    mapTimeBetweenComps([scene, { ...play, layers }], 'scene', 'play', time, { play: leftAt })
  expect([5, 5.2, 2].map((time) => back([loop], time, 4205))).toEqual([4205, 4205.2, 4202])
  const uses = [use(4000, 4010), use(60, 70)]
  expect([back(uses, 3, 4001), back(uses, 3, 61), back(uses, 3, 500)]).toEqual([4003, 63, 63])
  expect(mapTimeBetweenComps([scene, { ...play, layers: uses }], 'play', 'scene', 4001)).toBe(1)
})
