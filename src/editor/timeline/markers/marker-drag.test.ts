import { expect, it } from 'vitest'
import { resolveMarkerDrag, splitMarker } from './marker-drag.ts'

const range = { start: 2, end: 4, fps: 30, joinDistance: 0.05 }

it.each([
  ['moves whole inside its bounds', { ...range, time: 9.5, mode: 'move', maxTime: 10 }, { time: 8, duration: 2 }],
  ['lands on frames', { ...range, time: 3.01, mode: 'end' }, { time: 2, duration: 1 }],
  ['becomes a moment when its ends meet', { ...range, time: 2.04, mode: 'end' }, { time: 2 }],
  ['becomes a moment at its fixed end when they cross', { ...range, time: 7, mode: 'start' }, { time: 4 }],
  ['stays a moment', { ...range, end: 2, time: 3, mode: 'move' }, { time: 3 }],
] as const)('a dragged marker %s', (_, drag, expected) => {
  expect(resolveMarkerDrag(drag)).toEqual({ duration: undefined, ...expected })
})

it('is pulled apart to the right, and to the left at the end of its room', () => {
  expect(splitMarker(2, { fps: 30, pxPerSec: 60 })).toEqual({ start: 2, end: 2.2, mode: 'end' })
  expect(splitMarker(10, { fps: 30, pxPerSec: 1000, maxTime: 10 })).toEqual({
    start: 10 - 1 / 30,
    end: 10,
    mode: 'start',
  })
})
