import { expect, it } from 'vitest'
import {
  clientXToTime,
  fitPixelsPerSecond,
  pixelToTime,
  scrollLeftForAnchor,
  timelineContentWidth,
  timelineInset,
  timeToPixel,
  zoomByDrag,
} from './time-mapping.ts'

it('maps times to pixels and back', () => {
  expect(timeToPixel(2.5, 100, 20)).toBe(270)
  expect(pixelToTime(270, 100, 20)).toBe(2.5)
  expect(clientXToTime(310, 10, 300, 0, 100, timelineInset(true))).toBe(-0.48)
  expect(scrollLeftForAnchor(2.5, 70, 100, 20)).toBe(200)
})

it('fits a duration to a width', () => {
  expect(fitPixelsPerSecond(1000, 10, 20)).toBe(96)
  expect(timelineContentWidth(10, 96, 20)).toBe(1000)
  expect([fitPixelsPerSecond(30, 10, 20), fitPixelsPerSecond(1000, 0, 20)]).toEqual([10, 10])
})

it('doubles every 150 pixels of a zoom drag', () => {
  expect([300, -150, 5000, -5000].map((dx) => zoomByDrag(100, dx, 1, 500))).toEqual([400, 50, 500, 1])
})
